/*
 * Cuts a square view around an eye out of an image, and replaces what lies outside the photo.
 */
#include "redeye/pairs/close-up.h"

#include "filters/geometry/warp-geometry.h"
#include "redeye/bitmap/percentile.h"

namespace VL::RedEye::Pairs {

// Moves the eye to the middle of the view, at 26.5. Clamping repeats the edge pixels where the
// view reaches beyond the image.
Ref<VLImage> closeUpOf(const Ref<VLImage>& image, LXPoint eye, double scale) {
  const double half = kViewSize / 2.0;
  return image->imageByClampingToExtent()->imageByApplyingTransform(
      {scale, 0, 0, scale, half - eye.x * scale, half - eye.y * scale}, true);
}

void coverBeyond(const LXRect& photo, Bitmap& eye) {
  std::array<std::vector<uint8_t>, 3> seen;
  Points beyond;
  forEachPixel(eye, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    if (!liesIn(photo, p)) return beyond.push_back(p);
    for (size_t i = 0; i < 3; i++) seen[i].push_back(eye.pixel(x, y)[i]);
  });
  if (beyond.empty() || seen[0].empty()) return;
  std::array<uint8_t, 3> usual;
  // Takes the median of each channel by itself; alpha stays as it is.
  for (size_t i = 0; i < 3; i++) usual[i] = uint8_t(percentile(seen[i], 0.5));
  for (const LXPoint& p : beyond) std::ranges::copy(usual, eye.pixel(int32_t(p.x), int32_t(p.y)));
}

}  // namespace VL::RedEye::Pairs
