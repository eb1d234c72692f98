// The enhancers measure a small copy of a picture, and apply to the picture what they found.
#pragma once
#include "filters/filter-kit.h"

// Whether there is an image, and it has pixels and an end.
inline bool isMeasurable(const Ref<VLImage>& image) {
  return !LXRectIsEmpty(image->extent()) && !LXRectIsInfinite(image->extent());
}

// The image scaled to fill the rectangle. Its edges stay as opaque as they are.
inline Ref<VLImage> fitted(const Ref<VLImage>& image, const LXRect& to) {
  const LXRect from = image->extent();
  const double sx = to.width / from.width, sy = to.height / from.height;
  return image->imageByClampingToExtent()
      ->imageByApplyingTransform({sx, 0, 0, sy, to.x - from.x * sx, to.y - from.y * sy})
      ->imageByCroppingToRect(to);
}

// The same without corners where the pixels were, for an image at the origin that is no larger than the rectangle. The
// rows are widened while they are few.
inline Ref<VLImage> resample(const Ref<VLImage>& image, const LXRect& to) {
  const LXRect from = image->extent();
  return image->imageByClampingToExtent()
      ->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(to.width / from.width, 1)}})
      ->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(1, to.height / from.height)}})
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(to.x, to.y))
      ->imageByCroppingToRect(to);
}
