// 3 × 3 matrices of doubles for colour, used with column vectors.
#pragma once
#include <array>

using LXMatrix3 = std::array<double, 9>;  // row-major
using LXTriple = std::array<double, 3>;

inline constexpr LXMatrix3 LXMatrix3Identity{1, 0, 0, 0, 1, 0, 0, 0, 1};
inline constexpr LXTriple LXWhiteD50{0.9642, 1.0, 0.8249};  // XYZ

LXMatrix3 LXMatrix3Multiply(const LXMatrix3& a, const LXMatrix3& b);
LXTriple LXMatrix3Apply(const LXMatrix3&, const LXTriple&);
// False, with `inverse` unchanged, if the matrix is singular.
bool LXMatrix3Invert(const LXMatrix3&, LXMatrix3& inverse);
bool LXMatrix3IsNearIdentity(const LXMatrix3&, double tolerance);

struct LXChromaticity {
  double x, y;
};
struct LXPrimaries {
  LXChromaticity red, green, blue, white;
};
LXTriple LXChromaticityToXYZ(LXChromaticity);  // returns XYZ with Y = 1
// From linear RGB to XYZ, without chromatic adaptation. The middle row has the luminance weights.
LXMatrix3 LXPrimariesToXYZ(const LXPrimaries&);
// Corrects small rounding errors, so that white is exactly D50 and grays have no tint.
void LXMatrix3Whiten(LXMatrix3& toXYZ);
// Bradford adaptation from one white point to D50, in XYZ.
LXMatrix3 LXAdaptationToD50(const LXTriple& white);
