// The shared images of noise. Their numbers are the same in every process.
#include <cstring>

#include "Basework/Null.h"
#include "Basework/Process/LeakedSingleton.h"
#include "Velorin/VLImage.h"
#include "core/seeded-random.h"

namespace {

// Fills byte buffers from a random generator with a fixed seed and wraps them as bitmap images
// that are built once and then shared. Each buffer starts a generator of its own, so the order in
// which the images are first asked for can't change their bytes. The plain and the nearest image
// hold equal bytes and differ in sampling.
class Noise {
 public:
  uint8_t next() { return static_cast<uint8_t>(random_.next()); }

 private:
  VL::SeededRandom random_{42};
};

constexpr size_t kSide = 256;

Ref<BWData> plainNoise() {
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(kSide * kSide * 4, &bytes);
  Noise noise;
  // Counts down within a pixel: in BGRA the first number goes to alpha, then red, green and blue.
  // The padded ARGB image gets the same order by counting up, so its pixel (x + 1, y + 1) equals
  // pixel (x, y) here.
  for (size_t i = 0; data && i < data->length(); i += 4)
    for (size_t c = 4; c-- > 0;) bytes[i + c] = noise.next();
  return data;
}

// Has a border copied from the opposite edge, so that it can be tiled and interpolated.
constexpr size_t kPaddedSide = kSide + 2, kPaddedRow = 1040;
Ref<BWData> paddedNoise() {
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(kPaddedSide * kPaddedRow, &bytes);
  if (!data) return nullptr;
  Noise noise;
  const auto pixel = [&](size_t x, size_t y) { return bytes + y * kPaddedRow + x * 4; };
  for (size_t y = 1; y <= kSide; ++y) {
    for (size_t i = 0; i < kSide * 4; ++i) pixel(1, y)[i] = noise.next();
    std::memcpy(pixel(0, y), pixel(kSide, y), 4);
    std::memcpy(pixel(kSide + 1, y), pixel(1, y), 4);
  }
  // Must follow the loop: whole rows are copied with their side borders, which also fills the four
  // corners.
  std::memcpy(pixel(0, 0), pixel(0, kSide), kPaddedRow);
  std::memcpy(pixel(0, kSide + 1), pixel(0, 1), kPaddedRow);
  return data;
}

Ref<VLImage> plainImage(bool nearest) {
  auto options =
      BWDictionary::of({{kVLImageColorSpace, BWNull::null()}, {kVLImageClampToEdge, true}, {kVLImageCacheHint, true}});
  if (nearest) options->set(kVLImageNearestSampling, true);
  return VLImage::imageWithBitmapData(plainNoise(), kSide * 4, {kSide, kSide}, kVLFormatBGRA8, options);
}

}  // namespace

const Ref<VLImage>& VLImage::noiseImage() {
  return bwLeakedSingleton([] { return plainImage(false); });
}
const Ref<VLImage>& VLImage::noiseImageNearest() {
  return bwLeakedSingleton([] { return plainImage(true); });
}
const Ref<VLImage>& VLImage::noiseImagePadded() {
  return bwLeakedSingleton([] {
    return imageWithBitmapData(paddedNoise(), kPaddedRow, {kPaddedSide, kPaddedSide}, kVLFormatARGB8,
                               Ref<LXColorSpace>());
  });
}
