// Results whose brightness is known, whatever the picture's was: tables and thresholds end at white.
#pragma once
#include "filters/filter-kit.h"

// For `kernelImage`.
inline Ref<BWDictionary> upToWhite() { return {{kVLImageContentHeadroom, 1}}; }
// The same for colours that are taken from another picture.
inline Ref<BWDictionary> upToThoseOf(const Ref<VLImage>& colors) {
  return {{kVLImageContentHeadroom, colors->contentHeadroom() > 1 ? colors->contentHeadroom() : 1}};
}
// Like `onStraightColor`, for a kernel whose colours reach so many times white at most.
Ref<VLImage> onStraightColorUpTo(double headroom, const Ref<VLImage>&, const VL::ColorKernel&, Arguments others = {});
