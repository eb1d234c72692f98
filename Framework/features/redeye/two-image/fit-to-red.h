#pragma once
#include "redeye/masks/mask-graph.h"

namespace VL::RedEye {

// If the pupil is clearly red, makes the mask cover all red that is connected with it, and nothing else. `colors` holds
// square roots of linear values. No pupil's radius exceeds `mostRadius` pixels.
ImageRef fitToRed(const ImageRef& mask, const ImageRef& colors, const LXRect& eye, double mostRadius);

}  // namespace VL::RedEye
