// Region growing from a seed: each function lowers the threshold of a flood fill, and returns the one at which the
// region looks most like what is searched; nothing if none does.
#pragma once
#include <optional>

#include "redeye/bitmap/bitmask-measures.h"

namespace VL::RedEye::PointEngine {

struct Descent {
  const Bitmap& channel;
  IPoint seed;
  int32_t top, low;  // the levels between which to look
};

// Returns the threshold of the sharpest and roundest region that has a pupil's size.
std::optional<int32_t> thresholdBySize(const Descent&, float IOD);
// Returns the threshold of the last region before it breaks out into its surroundings.
std::optional<int32_t> thresholdBeforeBreakout(const Descent&);
// Returns the threshold of the sharpest and roundest region of any size.
std::optional<int32_t> thresholdByShape(const Descent&);
// The threshold that only the very brightest pixels reach.
int32_t thresholdOfReflection(const Descent&);

// From 0 up: how much a step between two thresholds looks like a breakout, by growth and by loss of shape and contrast.
float breakoutScore(const BitmaskInfo& previous, const BitmaskInfo& current);

}  // namespace VL::RedEye::PointEngine
