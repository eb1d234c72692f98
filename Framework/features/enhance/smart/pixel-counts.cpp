/*
 * Splits a picture into bands of rendered rows and reads percentiles from the finished counts.
 * Callers pass an extent through countedBounds() first, whose empty result makes forEachBand()
 * return without calling back. percentile() then needs only the integer counts.
 */
#include "enhance/smart/pixel-counts.h"

#include <numeric>

namespace VL::Enhance {

constexpr size_t kPixelsInBand = 1 << 21;

LXRect countedBounds(const LXRect& extent) {
  // An image larger than any photo is an infinite one that was cropped on some sides only.
  constexpr double kLongestSide = kPixelsInBand, kMostPixels = 1ull << 33;
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) return {};
  const LXRect r = LXRectIntegral(extent);
  return r.width <= kLongestSide && r.height <= kLongestSide && r.width * r.height <= kMostPixels ? r : LXRect{};
}

void forEachBand(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& bounds,
                 const std::function<void(std::span<const BytePixel>)>& take) {
  const auto width = size_t(bounds.width), height = size_t(bounds.height);
  if (!width || !height) return;
  // A width of 4000 gives 524 rows, about 8 MB. countedBounds() keeps the width within
  // kPixelsInBand, so this is at least 1; with 0 rows the loop would never end.
  const size_t mostRows = std::min(height, kPixelsInBand / width);
  std::vector<BytePixel> band(width * mostRows);
  for (size_t left = height; left;) {
    const size_t rows = std::min(left, mostRows);
    left -= rows;
    renderToMeasure(context, image, band.data(), width * sizeof(BytePixel),
                    {bounds.x, bounds.y + double(left), bounds.width, double(rows)}, kVLFormatRGBA8, nullptr);
    take({band.data(), width * rows});
  }
}

double percentile(std::span<const uint64_t> counts, double share) {
  const uint64_t total = std::reduce(counts.begin(), counts.end());
  uint64_t sum = 0;
  for (size_t i = 0; total && i < counts.size(); ++i) {
    sum += counts[i];
    // Bin 0 adds to the sum but is never the answer: if all counts are in it, the result is 1 /
    // 255.
    if (i && double(sum) / double(total) >= share) return double(i) / 255;
  }
  return 0;
}

}  // namespace VL::Enhance
