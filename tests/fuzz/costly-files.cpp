// Small image files that could take much time or memory. They are made from valid files by repeating and nesting parts,
// and by changing sizes. The fuzzer's options set the limits:
//   build/asan/bin/fuzz-costly-files -timeout=10 -rss_limit_mb=1500 -malloc_limit_mb=1000 <folder for findings>
#include <zlib.h>

#include <cstring>

#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/Metadata/ExifBlock.h"
#include "Velorin/VLColor.h"
#include "search.h"

namespace {

constexpr size_t kMostBytes = 1 << 20;

// Returns a TIFF file with 32-bit integers but without data. The reader must examine the pixels to know if they are
// colours or labels.
std::string labels() {
  const auto longs = [](uint32_t v) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&v);
    return LXTag{LXTagType::Long, {bytes, bytes + sizeof v}};
  };
  LXTagBlock tags;
  tags.main = {{256, longs(40)}, {257, longs(30)}, {258, longs(32)}, {259, longs(1)}, {262, longs(1)},
               {273, longs(0)},  {277, longs(1)},  {278, longs(30)}, {279, longs(0)}, {339, longs(1)}};
  const auto file = LXWriteTags(tags);
  return {file.begin(), file.end()};
}

const std::vector<std::string>& soundFiles() {
  static const auto& files = *new std::vector<std::string>([] {
    const auto picture = VLImage::imageWithColor(VLColor::redColor())->imageByCroppingToRect({0, 0, 40, 30});
    const auto pixels = softwareContext()->createLXImage(picture, picture->extent());
    std::vector<std::string> all;
    for (const char* type :
         {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
      const auto file = LXImageDestinationCreate(type);
      LXImageDestinationAddImage(file, pixels, {{kLXImagePropertyOrientation, 6}});
      all.emplace_back(LXImageDestinationFinalize(file)->text());
    }
    all.push_back(labels());
    return all;
  }());
  return files;
}

// A change to a file: it repeats a part, or overwrites a number.
struct Step {
  uint8_t kind, length;
  uint16_t place, count;
};

void change(std::string& file, const Step& step) {
  const size_t at = step.place % file.size();
  if (step.kind % 3 == 0) {
    const std::string part = file.substr(at, 1 + step.length);
    std::string more;
    for (size_t i = 0; i < step.count && file.size() + more.size() + part.size() < kMostBytes; i++) more += part;
    file.insert(at, more);
  } else {
    const uint32_t number = uint32_t{step.count} << step.length % 17;
    const uint32_t stored = step.kind % 3 == 1 ? number : __builtin_bswap32(number);
    std::memcpy(&file[std::min(at, file.size() - 4)], &stored, 4);
  }
}

// Corrects the checksums of a PNG file's chunks, because decoders refuse a chunk with a wrong one before they read it.
void sumChunks(std::string& png) {
  for (size_t at = 8, next; at + 12 <= png.size(); at = next) {
    uint32_t length;
    std::memcpy(&length, &png[at], 4);
    next = at + 12 + __builtin_bswap32(length);
    if (next > png.size()) break;
    const uint32_t sum = __builtin_bswap32(crc32_z(0, reinterpret_cast<const Bytef*>(&png[at + 4]), next - at - 8));
    std::memcpy(&png[next - 4], &sum, 4);
  }
}

}  // namespace

std::vector<Ref<BWData>> samples() {
  std::vector<Ref<BWData>> all;
  for (uint8_t i = 0; i < soundFiles().size(); i++) all.push_back(BWData::withBytes(&i, 1));
  return all;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  std::string file = soundFiles()[data[0] % soundFiles().size()];
  Step step;
  for (size_t at = 1; at + sizeof step <= std::min<size_t>(size, 64); at += sizeof step) {
    std::memcpy(&step, data + at, sizeof step);
    change(file, step);
  }
  if (file[0] == '\x89') sumChunks(file);
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  LXImageSourceCopyPropertiesAtIndex(source, 0);
  LXImageSourceCreateImageAtIndex(source, 0);
  LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kLXImageAuxiliaryDataTypeISOGainMap);
  return 0;
}
