// The rays of a bright light. A kernel reads the noise image on a circle, in the direction of the pixel from the light,
// so that each ray has one value.
#pragma once
#include <cmath>
#include <numbers>

#include "Lattix/Geometry.h"

// What a ray adds to the light: noise · slope + offset. On average that is half the strength.
struct Striations {
  Striations(double strength, double contrast) : slope(strength * contrast), offset((1 - contrast) * strength / 2) {}
  double slope, offset;
};

// The centre of that circle. It moves once around the middle of the noise while the time goes from 0 to 1.
inline LXPoint noiseCenterAt(double time) {
  const double angle = 2 * std::numbers::pi * (std::isfinite(time) ? time : 0);
  return {128 + 30 * std::cos(angle), 128 + 30 * std::sin(angle)};
}
