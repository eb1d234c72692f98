// Which row of their pictures processors find first in memory and in textures. Only this knows that a setting decides
// it.
#pragma once
#include "Velorin/VLImage.h"
#include "core/settings.h"

inline bool topRowFirst() { return VL_FLIP_IMAGE_PROCESSOR(); }

// For processors that can work only one way round: what they are given, or have made, within that rectangle.
inline Ref<VLImage> withTopRowFirst(const Ref<VLImage>& image, const LXRect& r, bool top = true) {
  return topRowFirst() == top ? image : image->imageByApplyingTransform({1, 0, 0, -1, 0, 2 * r.y + r.height});
}
inline Ref<VLImage> withBottomRowFirst(const Ref<VLImage>& image, const LXRect& r) {
  return withTopRowFirst(image, r, false);
}
