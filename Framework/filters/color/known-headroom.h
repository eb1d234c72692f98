// For results whose peak brightness doesn't depend on the image: tables and thresholds end at white.
#pragma once
#include "filters/filter-kit.h"

// Options of `kernelImage` for results that are at most white.
inline Ref<BWDictionary> upToWhite() { return {{kVLImageContentHeadroom, 1}}; }
// The peak brightness of a result whose colours are taken from another picture.
inline Ref<BWDictionary> upToThoseOf(const Ref<VLImage>& colors) {
  return {{kVLImageContentHeadroom, colors->contentHeadroom() > 1 ? colors->contentHeadroom() : 1}};
}
// Like `onStraightColor`, for a kernel whose result is at most `headroom` times as bright as white.
Ref<VLImage> onStraightColorUpTo(double headroom, const Ref<VLImage>&, const VL::ColorKernel&, Arguments others = {});
