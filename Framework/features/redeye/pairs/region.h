#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

// The convex outline of some pixels. The margin runs from the middle of the outermost ones, usually to where a soft
// edge ends.
Points outlineAround(const Points& region, double margin = 0.9);

MeanColor colorOf(const Points&, const Bitmap& eye);
}  // namespace VL::RedEye::Pairs
