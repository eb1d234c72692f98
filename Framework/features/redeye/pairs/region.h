#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

// Returns the convex outline of some pixels. The margin is added to the centres of the outermost ones; its default
// usually reaches to where a soft edge ends.
Points outlineAround(const Points& region, double margin = 0.9);

MeanColor colorOf(const Points&, const Bitmap& eye);
}  // namespace VL::RedEye::Pairs
