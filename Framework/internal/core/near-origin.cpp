#include "core/near-origin.h"

#include <algorithm>
#include <cmath>

namespace VL {

// Computes one coordinate of the origin. It is rounded to a large step, so that the requested rectangle seldom changes
// how positions are rounded.
static double origin_near(double from, double length) {
  constexpr double kNear = 4096, kStep = 2048;
  const double nearest = std::clamp(0.0, from, from + std::max(length, 0.0));
  return std::fabs(nearest) < kNear ? 0 : std::round(nearest / kStep) * kStep;
}

LXPoint origin_near(const LXRect& r) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return {};
  return {origin_near(r.x, r.width), origin_near(r.y, r.height)};
}

}  // namespace VL
