// The rim of a pupil, where its channel falls most steeply.
#pragma once
#include <optional>
#include <vector>

#include "redeye/bitmap/bitmap.h"
#include "redeye/point-engine/geometry.h"

namespace VL::RedEye::PointEngine {

struct Outline {
  vec2 center;
  std::vector<float> radii;  // in directions that share the circle evenly, about a pixel apart
};

// Traces the bright region nearest to the channel's centre. `pupilArea` is the expected area in pixels: when the size
// is estimated, edges within half the radius of such a pupil are ignored.
std::optional<Outline> traceOutline(const Bitmap& channel, int32_t pupilArea);

}  // namespace VL::RedEye::PointEngine
