#include "core/near-origin.h"

#include <cmath>

namespace VL {

// In wide steps, so that what is asked for seldom decides how places are rounded.
static double origin_near(double from, double length) {
  constexpr double kNear = 4096, kStep = 2048;
  const double middle = from + length / 2;
  return std::fabs(middle) < kNear || !std::isfinite(middle) ? 0 : std::round(middle / kStep) * kStep;
}

LXPoint origin_near(const LXRect& r) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return {};
  return {origin_near(r.x, r.width), origin_near(r.y, r.height)};
}

}  // namespace VL
