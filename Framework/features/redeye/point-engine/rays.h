// Rays from inside a spot to where its surroundings begin. They find the whole spot if a mask only has its core.
#pragma once
#include <vector>

#include "redeye/bitmap/bitmask.h"
#include "redeye/point-engine/geometry.h"

namespace VL::RedEye::PointEngine {

struct Ray {
  vec2 start, step;
  int32_t extreme = 0;  // the brightest or the darkest value along the ray
  vec2 extremeAt{};
  // Number of steps up to and including the first sample that is nearly as extreme; 0 if the start itself is.
  int32_t steps = 0;

  vec2 at(int32_t index) const { return start + step * float(index); }
};

enum class Surroundings { Brighter, Darker };

// The further the core reaches from the start, the more rays there are, and the longer.
std::vector<Ray> castRays(const Bitmap& plane, const Bitmask& core, vec2 start, Surroundings);
// The pixels that the steps of the rays fall on.
Bitmask pixelsOfRays(const Bitmap& plane, const std::vector<Ray>&);

}  // namespace VL::RedEye::PointEngine
