#include "raw/boost-curve.h"

BoostCurve BoostCurve::blended(double amount) const {
  BoostCurve curve;
  for (size_t k = 0; k < kKnots.size(); k++) {
    curve.values[k] = amount * values[k] + (1 - amount) * kKnots[k];
    curve.slopes[k] = amount * slopes[k] + (1 - amount);
  }
  return curve;
}

Arguments BoostCurve::arguments() const {
  Arguments all{vec(kKnots[1], kKnots[2], kKnots[3], kKnots[4])};
  for (size_t k = 0; k + 1 < kKnots.size(); k++) {
    // The piece as a Hermite polynomial of the distance from its start, multiplied out to a polynomial of x.
    const double x = kKnots[k], width = kKnots[k + 1] - x, rise = (values[k + 1] - values[k]) / width;
    const double a = (slopes[k] + slopes[k + 1] - 2 * rise) / (width * width);
    const double b = (3 * rise - 2 * slopes[k] - slopes[k + 1]) / width, c = slopes[k];
    all.push_back(vec(a, b - 3 * a * x, c - 2 * b * x + 3 * a * x * x, values[k] - c * x + b * x * x - a * x * x * x));
  }
  all.push_back(slopes.back());
  return all;
}
