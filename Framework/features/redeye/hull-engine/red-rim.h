#pragma once
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::HullEngine {

// Extends a pupil's mask to red pixels that touch it, up to `reach` pixels away: large pupils have softer edges than
// the mask, and less exact outlines. `colors` has the same pixels as BGRA.
void coverRedRim(const Bitmap& colors, int32_t reach, Bitmap& mask);

}  // namespace VL::RedEye::HullEngine
