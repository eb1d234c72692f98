/*
 * Does the matrix arithmetic for colour spaces. Primaries become a matrix from linear RGB to XYZ,
 * whose white can then be moved to D50 by multiplying it with an adaptation matrix from the left.
 */
#include "Lattix/Color/Matrix3.h"

#include <algorithm>
#include <cmath>

// With column vectors, the product applies b first and then a.
LXMatrix3 LXMatrix3Multiply(const LXMatrix3& a, const LXMatrix3& b) {
  LXMatrix3 r;
  for (int i = 0; i < 3; i++)
    for (int j = 0; j < 3; j++) r[i * 3 + j] = a[i * 3] * b[j] + a[i * 3 + 1] * b[3 + j] + a[i * 3 + 2] * b[6 + j];
  return r;
}

LXTriple LXMatrix3Apply(const LXMatrix3& m, const LXTriple& v) {
  return {m[0] * v[0] + m[1] * v[1] + m[2] * v[2], m[3] * v[0] + m[4] * v[1] + m[5] * v[2],
          m[6] * v[0] + m[7] * v[1] + m[8] * v[2]};
}

bool LXMatrix3Invert(const LXMatrix3& m, LXMatrix3& inverse) {
  // All cofactors are computed before the result is written, so both arguments may be the same
  // matrix.
  const LXMatrix3 adjugate{m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
                           m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
                           m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
  const double determinant = m[0] * adjugate[0] + m[1] * adjugate[3] + m[2] * adjugate[6];
  if (determinant == 0 || !std::isfinite(determinant)) return false;
  for (int i = 0; i < 9; i++) inverse[i] = adjugate[i] / determinant;
  return true;
}

bool LXMatrix3IsNearIdentity(const LXMatrix3& m, double tolerance) {
  for (int i = 0; i < 9; i++)
    if (!(std::fabs(m[i] - LXMatrix3Identity[i]) < tolerance)) return false;
  return true;
}

// Divides by y, which must not be 0. D65 (0.3127, 0.329) becomes about (0.9505, 1, 1.0891).
LXTriple LXChromaticityToXYZ(LXChromaticity c) { return {c.x / c.y, 1, (1 - c.x - c.y) / c.y}; }

LXMatrix3 LXPrimariesToXYZ(const LXPrimaries& p) {
  const LXTriple r = LXChromaticityToXYZ(p.red), g = LXChromaticityToXYZ(p.green), b = LXChromaticityToXYZ(p.blue);
  const LXMatrix3 colors{r[0], g[0], b[0], r[1], g[1], b[1], r[2], g[2], b[2]};
  // Stays 0 if the primaries can't be inverted, and the result is then a zero matrix.
  LXMatrix3 inverse{};
  LXMatrix3Invert(colors, inverse);
  // Scales each primary's column so that linear (1, 1, 1) gives the XYZ of white.
  const LXTriple weights = LXMatrix3Apply(inverse, LXChromaticityToXYZ(p.white));
  LXMatrix3 m;
  for (int i = 0; i < 9; i++) m[i] = colors[i] * weights[i % 3];
  return m;
}

void LXMatrix3Whiten(LXMatrix3& m) {
  constexpr double kMostRounding = 1e-3;
  LXTriple scale;
  for (size_t i = 0; i < 3; i++) {
    // A row's sum is what white becomes. The sum 0.9640 for X gives the factor 1.0002, which is
    // applied. With 0.9505, as for D65, it is 1.0144, and the whole matrix stays as it is.
    scale[i] = LXWhiteD50[i] / (m[3 * i] + m[3 * i + 1] + m[3 * i + 2]);
    if (!(std::fabs(scale[i] - 1) < kMostRounding)) return;
  }
  for (size_t i = 0; i < 9; i++) m[i] *= scale[i / 3];
}

LXMatrix3 LXAdaptationToD50(const LXTriple& white) {
  constexpr LXMatrix3 cone{0.8951, 0.2664, -0.1614, -0.7502, 1.7135, 0.0367, 0.0389, -0.0685, 1.0296};
  // Minimum cone response, relative to the white's luminance: about that of candlelight. Smaller or negative responses
  // would invert colours.
  constexpr double kLeastResponse = 0.1;
  LXTriple from = LXMatrix3Apply(cone, white);
  const LXTriple to = LXMatrix3Apply(cone, LXWhiteD50);
  for (double& response : from) response = std::max(response, kLeastResponse * white[1]);
  LXMatrix3 scaled = cone, back{};
  // Scales each cone response by the ratio of the two whites, so that the given white becomes D50
  // unless a response was raised to the minimum.
  for (int i = 0; i < 9; i++) scaled[i] *= to[i / 3] / from[i / 3];
  LXMatrix3Invert(cone, back);
  return LXMatrix3Multiply(back, scaled);
}
