#pragma once
#include <cmath>
#include <limits>

// A number as archives keep it: rounded to a float, unless it is too large for one, as those of the infinite rectangle
// are.
inline double singlePrecision(double v) {
  return std::fabs(v) > std::numeric_limits<float>::max() ? v : static_cast<float>(v);
}
