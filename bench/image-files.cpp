// Image files of photographic size on one thread.
#include <benchmark/benchmark.h>

#include <cmath>

#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/Metadata.h"

namespace {

// Waves and a little noise, so that files are about as large as photographs are.
Ref<LXImage> photograph(size_t width, size_t height) {
  // withLength points this at the start of the data. The loop below moves it on to the end, while
  // `data` keeps the memory.
  uint8_t* bytes;
  const auto data = BWData::withLength(width * height * 4, &bytes);
  // A fixed seed, so that each run encodes the same picture and sizes and times can be compared.
  uint32_t random = 1;
  // One table serves all three channels. Its largest index is x + y, at most width + height - 2,
  // which is why it is as long as both sides together.
  std::vector<uint8_t> wave(width + height);
  // The wave stays between 28 and 228, and the noise adds at most 7, so the sum of at most 235
  // fits a byte without wrapping.
  for (size_t i = 0; i < wave.size(); i++)
    wave[i] = static_cast<uint8_t>(128 + 100 * std::sin(static_cast<double>(i) / 40));
  for (size_t y = 0; y < height; y++)
    for (size_t x = 0; x < width; x++) {
      // A linear congruential generator that relies on unsigned arithmetic wrapping at 32 bits.
      // Its low bits repeat after few steps, so the noise is taken from the top three, which give
      // 0 to 7.
      random = random * 1664525 + 1013904223;
      const uint32_t noise = random >> 29;
      *bytes++ = static_cast<uint8_t>(wave[x + y] + noise);
      *bytes++ = static_cast<uint8_t>(wave[x] + noise);
      *bytes++ = static_cast<uint8_t>(wave[y] + noise);
      *bytes++ = 255;
    }
  return LXImageCreate({.width = width,
                        .height = height,
                        .bytesPerRow = width * 4,
                        .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
                        .bitmapInfo = kLXImageAlphaNoneSkipLast},
                       LXDataProviderCreateWithData(data));
}

// Encodes in memory, so no disk enters the times. The image must be added before the destination
// is finalized, which yields the bytes of the file.
Ref<BWData> file(const char* type, const Ref<LXImage>& image) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, image, nullptr);
  return LXImageDestinationFinalize(destination);
}

void write(benchmark::State& state, const char* type) {
  const auto image = photograph(4000, 3000);
  size_t size = 0;
  // The picture is made before the loop, so only encoding is timed. The size is that of the last
  // round.
  for (auto _ : state) size = file(type, image)->length();
  state.counters["megabytes"] = static_cast<double>(size) / 1e6;
}

void read(benchmark::State& state, const char* type) {
  const auto data = file(type, photograph(4000, 3000));
  // A new source each time, so that a round can't profit from what an earlier source had already
  // read or decoded.
  for (auto _ : state) benchmark::DoNotOptimize(LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(data), 0));
}

void thumbnail(benchmark::State& state) {
  // 12000 × 8000 pixels for a thumbnail limited to 512, about a 23rd of the long side, so a
  // decoder that can work at reduced size has much to gain.
  const auto data = file(kLXImageTypeJPEG, photograph(12000, 8000));
  for (auto _ : state)
    benchmark::DoNotOptimize(LXImageSourceCreateThumbnailAtIndex(LXImageSourceCreateWithData(data), 0,
                                                                 {{kLXImageSourceThumbnailMaxPixelSize, 512}}));
}

// Catalogues and agencies add thousands: the time is to grow with their number, and no faster.
void saveKeywords(benchmark::State& state) {
  LXImageMetadataTag::Content list{"http://purl.org/dc/elements/1.1/", "dc", "subject", LXImageMetadataTag::Kind::Bag};
  for (int64_t i = 0; i < state.range(0); i++)
    list.children.push_back(
        make<LXImageMetadataTag>(LXImageMetadataTag::Content{.text = "keyword " + std::to_string(i)}));
  // `list` is moved from here and must not be used afterwards.
  const auto metadata = make<LXImageMetadata>(LXImageMetadataTag::Children{make<LXImageMetadataTag>(std::move(list))});
  // The picture has only 64 pixels, so that nearly all of the time goes to the metadata.
  const auto save = [](const Ref<BWDictionary>& properties) {
    const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
    LXImageDestinationAddImage(destination, photograph(8, 8), properties);
    return LXImageDestinationFinalize(destination);
  };
  const auto first = save(BWDictionary::of({{kLXImagePropertyMetadata, metadata}}));
  // The keywords are written once and read back, so the timed saves start from properties as a
  // file gives them, not from the tree built above.
  const auto properties = LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(first), 0);
  for (auto _ : state) benchmark::DoNotOptimize(save(properties));
}

BENCHMARK_CAPTURE(write, PNG, kLXImageTypePNG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(write, JPEG, kLXImageTypeJPEG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(read, PNG, kLXImageTypePNG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(read, JPEG, kLXImageTypeJPEG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(read, TIFF, kLXImageTypeTIFF)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(read, OpenEXR, kLXImageTypeOpenEXR)->Unit(benchmark::kMillisecond);
// The second count is 16 times the first, so a time that grows with the number of keywords should
// be no more than about 16 times as long; growth with its square would tend towards 256.
BENCHMARK(saveKeywords)->Name("save keywords")->Arg(2000)->Arg(32000)->Unit(benchmark::kMillisecond);
BENCHMARK(thumbnail)->Name("thumbnail of 96 megapixels")->Unit(benchmark::kMillisecond);

}  // namespace
