// A tone curve of four cubic pieces between 0 and 1, which goes on as a straight line.
#pragma once
#include <array>

#include "filters/filter-kit.h"

struct BoostCurve {
  static constexpr std::array<double, 5> kKnots{0, 0.1, 0.2, 0.5, 1};
  std::array<double, 5> values, slopes;  // the curve's values and slopes at the knots

  BoostCurve blended(double amount) const;  // an amount of 0 gives the identity
  // The parameters of the kernels in boost.vlkl: the ends of the pieces, the coefficients of each, and the last slope.
  Arguments arguments() const;
};
