// Pictures that come one after the other, in a default context: each new, as those of a video, as "new_frames/<size>";
// under a slider behind a blur, as "slider/<size>"; and the same few in turn, as "frames_in_turn/<size>". The name ends
// with "/uncached" where the context keeps no intermediates, which is the least that new frames can take. The counter
// is how much memory the renders took at most.
#include <benchmark/benchmark.h>

#include "Velorin/VLContext.h"
#include "measuring.h"

namespace {

struct Size {
  const char* name;
  size_t width, height;
} kSizes[] = {{"360p", 640, 360}, {"720p", 1280, 720}, {"1080p", 1920, 1080}, {"12_megapixels", kWidth, kHeight}};

using Image = Ref<VLImage>;
constexpr int kInTurn = 4;

// Ramps, which are another picture for each number.
Ref<BWData> pixels(const Size& size, size_t number) {
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(size.width * size.height * 4, &bytes);
  for (size_t y = 0; y < size.height; ++y)
    for (size_t x = 0; x < size.width; ++x)
      for (const size_t v : {x / 8 + number, y / 8, (x + y) / 16, size_t{255}}) *bytes++ = static_cast<uint8_t>(v);
  return data;
}

Image blurred(const Image& image) {
  return image->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(4)->imageByCroppingToRect(
      image->extent());
}
Image exposed(const Image& image, double stops) {
  return image->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", stops}});
}
Image saturated(const Image& image) {
  return image->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 1.2}});
}

enum class Kind { New, Slider, InTurn };

void render(benchmark::State& state, Kind kind, const Size& size, bool caches) {
  const auto context = VLContext::contextWithOptions({{kVLContextCacheIntermediates, caches}});
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const size_t row = size.width * 4;
  const LXSize extent{static_cast<double>(size.width), static_cast<double>(size.height)};
  std::vector<uint8_t> to(row * size.height, 1);
  std::vector<Ref<BWData>> data;
  std::vector<Image> kept;
  const auto made = [&](size_t i) {
    return VLImage::imageWithBitmapData(data[i % kInTurn], row, extent, kVLFormatRGBX8, sRGB);
  };
  for (size_t i = 0; i < kInTurn; ++i) data.push_back(pixels(size, i)), kept.push_back(made(i));

  size_t number = 0;
  const auto once = [&] {
    const size_t i = number++;
    const double stops = 0.001 * static_cast<double>(i % 1000);
    const Image image = kind == Kind::New      ? saturated(blurred(exposed(made(i), 0.5)))
                        : kind == Kind::Slider ? saturated(blurred(exposed(blurred(kept[0]), stops)))
                                               : saturated(blurred(exposed(kept[i % kInTurn], 0.5)));
    context->render(image, to.data(), static_cast<ptrdiff_t>(row), {0, 0, extent.width, extent.height}, kVLFormatRGBA8,
                    sRGB);
  };
  const PeakMemory memory;
  for (int i = 0; i < 3 * kInTurn; ++i) once();  // until it knows what is asked for again
  for (auto _ : state) once();
  state.counters["peak_MB"] = memory.megabytes();
}

[[maybe_unused]] const bool registered = [] {
  for (const auto& [kind, name] :
       {std::pair(Kind::New, "new_frames/"), {Kind::Slider, "slider/"}, {Kind::InTurn, "frames_in_turn/"}})
    for (const Size& size : kSizes)
      for (const bool caches : {true, false})
        onAllCores(benchmark::RegisterBenchmark((name + std::string(size.name) + (caches ? "" : "/uncached")).c_str(),
                                                render, kind, size, caches));
  return true;
}();

}  // namespace
