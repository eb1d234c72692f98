/*
 * Clamps an endless image, if its picture has finite bounds and nothing in it repeats endlessly,
 * at a margin around that picture.
 */
#include "filters/edge-far-out.h"

#include <cmath>

Ref<VLImage> withEdgeFarOut(const Ref<VLImage>& image) {
  const LXRect picture = image->_extentWithoutClamp();
  if (LXRectIsInfinite(picture) || !LXRectIsInfinite(image->extent()) || !LXRectIsInfinite(image->_extentThatRepeats()))
    return image;
  constexpr double kHeldByAll = 1 << 23;
  const auto [x, y, width, height] = picture;
  const double area = std::max(2 * width * height, kHeldByAll);
  // Solves (width + 2a)(height + 2a) = area for a: 4096 by 4096 gives about 848.
  const double around = (std::sqrt((width - height) * (width - height) + 4 * area) - width - height) / 4;
  return image->imageByClampingToRect(LXRectIntegral(LXRectInset(picture, -around, -around)));
}
