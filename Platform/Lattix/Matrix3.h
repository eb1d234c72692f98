// 3 × 3 matrices of doubles for colour, used with column vectors.
#pragma once
#include <array>

using LXMatrix3 = std::array<double, 9>;  // row-major
using LXTriple = std::array<double, 3>;

inline constexpr LXMatrix3 LXMatrix3Identity{1, 0, 0, 0, 1, 0, 0, 0, 1};
inline constexpr LXTriple LXWhiteD50{0.9642, 1.0, 0.8249};  // XYZ

LXMatrix3 LXMatrix3Multiply(const LXMatrix3& a, const LXMatrix3& b);
LXTriple LXMatrix3Apply(const LXMatrix3&, const LXTriple&);
// False, leaving the result alone, when there is no inverse.
bool LXMatrix3Invert(const LXMatrix3&, LXMatrix3& inverse);
bool LXMatrix3IsNearIdentity(const LXMatrix3&, double tolerance);

struct LXChromaticity {
  double x, y;
};
struct LXPrimaries {
  LXChromaticity red, green, blue, white;
};
LXTriple LXChromaticityToXYZ(LXChromaticity);  // with Y = 1
// From linear RGB to XYZ, without any adaptation; the middle row holds the luminance weights.
LXMatrix3 LXPrimariesToXYZ(const LXPrimaries&);
// Makes white exactly D50 where the rounding of its parts misses that: else grays would get a tint.
void LXMatrix3Whiten(LXMatrix3& toXYZ);
// Bradford's adaptation of XYZ from one white to D50.
LXMatrix3 LXAdaptationToD50(const LXTriple& white);
