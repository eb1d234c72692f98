// Kernels compute in floats, which far from 0 can't tell places between pixels apart. So they are told of what lies far
// off as it lies from a pixel near it.
#pragma once
#include "core/geometry.h"

namespace VL {

// A whole point near a rectangle that lies far off; the origin for others. Towards a horizon rectangles grow without
// bounds, and what can be made out lies at their near end, not in their middle.
LXPoint origin_near(const LXRect&);

}  // namespace VL
