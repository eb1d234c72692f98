#pragma once
#include "filters/filter-kit.h"

// Radii and lengths beyond this count as this, which keeps extents and the number of passes in bounds.
inline constexpr int kMostBlurReach = 32768;

// What a pass along x, which reads so many pixels to each side, made of an image. If that is a picture whose edge goes
// on for ever, so do the outermost rows of the result. A pass along y would else have far more rows made than there
// are.
inline Ref<VLImage> withRowsOf(const Ref<VLImage>& image, int reach, const Ref<VLImage>& result) {
  const LXRect picture = image->_extentThatRepeats();
  if (!LXRectIsInfinite(image->extent()) || LXRectIsEmpty(picture) || LXRectIsInfinite(picture)) return result;
  return result->imageByClampingToRect(LXRectInset(picture, -reach - 1, 0));
}
