// The enhancers measure a small copy of a picture, and apply to the picture what they found.
#pragma once
#include "filters/filter-kit.h"

// As `fitted`, without corners where the pixels were, for an image at the origin that is no larger than the rectangle.
// The rows are widened while they are few.
inline Ref<VLImage> resample(const Ref<VLImage>& image, const LXRect& to) {
  const LXRect from = image->extent();
  return image->imageByClampingToExtent()
      ->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(to.width / from.width, 1)}})
      ->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(1, to.height / from.height)}})
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(to.x, to.y))
      ->imageByCroppingToRect(to);
}
