// Whether the top or the bottom row comes first in the memory and the textures of processors. A setting decides that,
// which only this file reads.
#pragma once
#include "Velorin/VLImage.h"
#include "core/settings.h"

inline bool topRowFirst() { return VL_FLIP_IMAGE_PROCESSOR(); }

// For processors that need a certain order of rows: flips their input or their result within the rectangle.
inline Ref<VLImage> withTopRowFirst(const Ref<VLImage>& image, const LXRect& r, bool top = true) {
  return topRowFirst() == top ? image : image->imageByApplyingTransform({1, 0, 0, -1, 0, 2 * r.y + r.height});
}
inline Ref<VLImage> withBottomRowFirst(const Ref<VLImage>& image, const LXRect& r) {
  return withTopRowFirst(image, r, false);
}
