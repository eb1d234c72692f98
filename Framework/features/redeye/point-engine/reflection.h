#pragma once
#include "redeye/point-engine/pupil-region.h"

namespace VL::RedEye::PointEngine {

// A catch-light is not red, and would leave a hole in the pupil's alpha. This paints it over in the redness channel,
// given its brightest pixels. What is too large for a catch-light, or lies beside the pupil, stays.
void removeCornealReflection(Bitmap& redness, const PupilRegion& pupil, const Bitmask& brightest);

}  // namespace VL::RedEye::PointEngine
