/*
 * Compares two images of an eye pixel by pixel, and sorts what it finds into repaired and still
 * red.
 */
#include "redeye/pairs/change.h"

namespace VL::RedEye::Pairs {

Change changeBetween(const Bitmap& before, const Bitmap& after) {
  if (!before || !after) return {};
  constexpr int kVisible = 12, kLeastPixels = 8, kHardlyRed = 10;
  const auto redness = [](const uint8_t* p) { return p[0] - std::max(p[1], p[2]); };
  Change change;
  forEachPixel(before, [&](int32_t x, int32_t y) {
    const uint8_t *a = before.pixel(x, y), *b = after.pixel(x, y);
    const int difference = std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
    // A redness of 100 must fall to 50 or less. Redness up to 10 never counts as left.
    const bool isLeft = redness(b) > std::max(redness(a) / 2, kHardlyRed);
    if (isLeft || difference > kVisible) (isLeft ? change.left : change.pixels).push_back({double(x), double(y)});
  });
  // Too few changed pixels discard `left` as well.
  return change.pixels.size() < kLeastPixels ? Change{} : change;
}

}  // namespace VL::RedEye::Pairs
