#pragma once
#include "filters/filter-kit.h"

// The limit for radii and lengths, which bounds extents and the number of passes.
inline constexpr int kMostBlurReach = 32768;

// Clamps the result of a blur that reads `dx` pixels to the left and right and `dy` up and down, if the source is
// clamped: the pixels farther out are equal to the outermost ones. Without the clamp, a second pass or a perspective
// up to its horizon would need more of them than memory holds.
inline Ref<VLImage> clampedLike(const Ref<VLImage>& source, double dx, double dy, const Ref<VLImage>& result) {
  const LXRect picture = source->_extentThatRepeats();
  if (!LXRectIsInfinite(source->extent()) || LXRectIsEmpty(picture) || LXRectIsInfinite(picture)) return result;
  return result->_imageByClampingToRect(LXRectIntegral(LXRectInset(picture, -dx, -dy)), source->_extentOfPicture());
}
