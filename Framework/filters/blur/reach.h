#pragma once
#include "filters/filter-kit.h"

// The limit for radii and lengths, which bounds extents and the number of passes.
inline constexpr int kMostBlurReach = 32768;

// If the image was clamped, clamps the result of a pass along x that reads `reach` pixels to each side, since all rows
// beyond the image are alike. Otherwise a pass along y would have far more rows computed than there are.
inline Ref<VLImage> withRowsOf(const Ref<VLImage>& image, int reach, const Ref<VLImage>& result) {
  const LXRect picture = image->_extentThatRepeats();
  if (!LXRectIsInfinite(image->extent()) || LXRectIsEmpty(picture) || LXRectIsInfinite(picture)) return result;
  return result->imageByClampingToRect(LXRectInset(picture, -reach - 1, 0));
}
