// For processors that can only work with the top row first in memory.
#pragma once
#include "Velorin/VLImage.h"
#include "core/settings.h"

// What such a processor is given, or has made, within that rectangle: upside down while a setting has rows begin at the
// bottom.
inline Ref<VLImage> withTopRowFirst(const Ref<VLImage>& image, const LXRect& r) {
  return VL_FLIP_IMAGE_PROCESSOR() ? image : image->imageByApplyingTransform({1, 0, 0, -1, 0, 2 * r.y + r.height});
}
