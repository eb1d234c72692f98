#pragma once
#include "redeye/masks/mask-graph.h"

namespace VL::RedEye {

// Where a pupil is clearly red, makes the mask of its eye cover all that hangs together with that red, and nothing
// beside it. The colours are the square root of their light, and no pupil's radius is larger than the given one.
ImageRef fitToRed(const ImageRef& mask, const ImageRef& colors, const LXRect& eye, double mostRadius);

}  // namespace VL::RedEye
