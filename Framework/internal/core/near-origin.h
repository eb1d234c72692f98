// Kernels compute in floats, which far from 0 can't tell places between pixels apart. So they are told of what lies far
// off as it lies from a pixel near it.
#pragma once
#include "core/geometry.h"

namespace VL {

// A whole point near the middle of a rectangle that lies far off; the origin for others.
LXPoint origin_near(const LXRect&);

}  // namespace VL
