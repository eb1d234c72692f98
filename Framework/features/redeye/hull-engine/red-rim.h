#pragma once
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::HullEngine {

// Adds to a pupil's mask the red that touches it, up to so many pixels away: the edge of a large pupil is wider than
// the mask's, and outlines are off by more. The colours are those of its pixels, as B, G, R, A.
void coverRedRim(const Bitmap& colors, int32_t reach, Bitmap& mask);

}  // namespace VL::RedEye::HullEngine
