// The enhancers measure a small copy of an image, and apply the result to the image.
#pragma once
#include "filters/filter-kit.h"

// Enlarges an image at the origin to the rectangle, like `fitted`, but with a B-spline, so that no pixels are visible.
// The rows are widened first, while there are few of them.
inline Ref<VLImage> resample(const Ref<VLImage>& image, const LXRect& to) {
  const LXRect from = image->extent();
  return image->imageByClampingToExtent()
      ->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(to.width / from.width, 1)}})
      ->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(1, to.height / from.height)}})
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(to.x, to.y))
      ->imageByCroppingToRect(to);
}
