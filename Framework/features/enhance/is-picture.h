#pragma once
#include "Lattix/Geometry.h"

namespace VL::Enhance {

// Whether an image of this extent can be looked at as a whole.
inline bool isPicture(const LXRect& extent) { return !LXRectIsEmpty(extent) && !LXRectIsInfinite(extent); }

}  // namespace VL::Enhance
