// Kernels compute in floats, which are too coarse far from 0 to tell positions within a pixel apart. So images that lie
// far away get coordinates relative to a pixel near them.
#pragma once
#include "core/geometry.h"

namespace VL {

// A whole pixel near a rectangle that lies far away; for others the origin. It is near the rectangle's closest edge,
// not its middle, since rectangles may extend to a horizon.
LXPoint origin_near(const LXRect&);

}  // namespace VL
