/*
 * Converts between chromaticities and temperature with tint in the CIE 1960 u, v plane, where
 * isotherms are ordered by mired, a million divided by the kelvins. Both directions pick two
 * neighbouring isotherms, interpolate a point and a direction between them, and measure tint along
 * that direction. They must keep using the same interpolation to stay inverses of each other. The
 * functions for generic RGB build on them by way of XYZ adapted to D50.
 */
#include "color/temperature.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Robertson's isotherms: the point where each crosses the Planckian locus, and its slope.
struct Isotherm {
  double mired, u, v, slope;
};
// Must stay sorted by rising mired, because both searches stop at the first isotherm that is far
// enough.
constexpr Isotherm kIsotherms[] = {
    {0, 0.18006, 0.26352, -0.24341},   {10, 0.18066, 0.26589, -0.25479},  {20, 0.18133, 0.26846, -0.26876},
    {30, 0.18208, 0.27119, -0.28539},  {40, 0.18293, 0.27407, -0.30470},  {50, 0.18388, 0.27709, -0.32675},
    {60, 0.18494, 0.28021, -0.35156},  {70, 0.18611, 0.28342, -0.37915},  {80, 0.18740, 0.28668, -0.40955},
    {90, 0.18880, 0.28997, -0.44278},  {100, 0.19032, 0.29326, -0.47888}, {125, 0.19462, 0.30141, -0.58204},
    {150, 0.19962, 0.30921, -0.70471}, {175, 0.20525, 0.31647, -0.84901}, {200, 0.21142, 0.32312, -1.0182},
    {225, 0.21807, 0.32909, -1.2168},  {250, 0.22511, 0.33439, -1.4512},  {275, 0.23247, 0.33904, -1.7298},
    {300, 0.24010, 0.34308, -2.0637},  {325, 0.24792, 0.34655, -2.4681},  {350, 0.25591, 0.34951, -2.9641},
    {375, 0.26400, 0.35200, -3.5814},  {400, 0.27218, 0.35407, -4.3633},  {425, 0.28039, 0.35577, -5.3762},
    {450, 0.28863, 0.35714, -6.7262},  {475, 0.29685, 0.35823, -8.5955},  {500, 0.30505, 0.35907, -11.324},
    {525, 0.31320, 0.35968, -15.628},  {550, 0.32129, 0.36011, -23.325},  {575, 0.32931, 0.36038, -40.770},
    {600, 0.33724, 0.36051, -116.45},
};
constexpr int kLast = std::size(kIsotherms) - 1;
// Tint per unit of distance in u, v. A tint of 30 is an offset of -0.01, towards smaller u and
// larger v, since the slopes are negative.
constexpr double kTintScale = -3000;

Isotherm isotherm(int i, VL::Isotherms table) {
  Isotherm line = kIsotherms[i];
  if (table == VL::Isotherms::AsPrinted && line.mired == 325) line.u = 0.24702;
  return line;
}

struct Direction {
  double u, v;
};
Direction unit(double u, double v) {
  const double length = std::hypot(u, v);
  return {u / length, v / length};
}
// Interpolates between isotherms i - 1 and i; f is the weight of the first.
Direction directionBetween(int i, double f) {
  // Reads the table directly, because its two variants differ in a u value but not in slopes.
  const Direction a = unit(1, kIsotherms[i - 1].slope), b = unit(1, kIsotherms[i].slope);
  return unit(a.u * f + b.u * (1 - f), a.v * f + b.v * (1 - f));
}
double mix(double a, double b, double f) { return a * f + b * (1 - f); }

constexpr LXPrimaries kGenericRGB{{0.63, 0.34}, {0.295, 0.605}, {0.155, 0.077}, {0.3127, 0.329}};

// From linear generic RGB to XYZ, adapted to D50 by scaling X, Y and Z.
LXMatrix3 genericToXYZ() {
  LXMatrix3 m = LXPrimariesToXYZ(kGenericRGB);
  const LXTriple white = LXChromaticityToXYZ(kGenericRGB.white);
  // i / 3 is the row, so elements 0 to 2 are scaled as X, 3 to 5 as Y and 6 to 8 as Z.
  for (int i = 0; i < 9; i++) m[i] *= LXWhiteD50[i / 3] / white[i / 3];
  return m;
}

}  // namespace

LXChromaticity VL::tempTint_to_xy(TempTint white, Isotherms table) {
  const double mired = 1e6 / white.temperature;
  // Starts at 1 so that isotherm i - 1 exists. 6500 K is 153.8 mired, which lies between 150 and
  // 175 and gives f = 0.85. Beyond 600 mired the last pair extrapolates, with a negative f.
  int i = 1;
  while (i < kLast && !(kIsotherms[i].mired > mired)) i++;
  const Isotherm a = isotherm(i - 1, table), b = isotherm(i, table);
  const double f = (b.mired - mired) / (b.mired - a.mired), offset = white.tint / kTintScale;
  const Direction d = directionBetween(i, f);
  const double u = mix(a.u, b.u, f) + d.u * offset, v = mix(a.v, b.v, f) + d.v * offset;
  return {1.5 * u / (u - 4 * v + 2), v / (u - 4 * v + 2)};
}

VL::TempTint VL::xy_to_tempTint(LXChromaticity white, Isotherms table) {
  const auto [x, y] = white;
  const double u = 2 * x / (1.5 - x + 6 * y), v = 3 * y / (1.5 - x + 6 * y);
  double before = 0, distance = 0;
  int i = 1;
  for (;; i++) {
    const Isotherm line = isotherm(i, table);
    const Direction d = unit(1, line.slope);
    // The signed distance from the isotherm's line. It is positive while the white lies on the
    // side of higher mired, so the first value that isn't positive ends the search.
    distance = (v - line.v) * d.u - (u - line.u) * d.v;
    if (distance <= 0 || i == kLast) break;
    before = distance;
  }
  // A white beyond the last isotherm still has a positive distance here. Zero makes f 0, which
  // limits the result to 600 mired, about 1667 K.
  distance = std::min(distance, 0.0);
  // Distances of 3 and -1 give the first isotherm a weight of 1/4. At i = 1 nothing was measured
  // before, so f = 0 picks 10 mired, and 100000 K is the highest result.
  const double f = i == 1 ? 0 : -distance / (before - distance);
  const Isotherm a = isotherm(i - 1, table), b = isotherm(i, table);
  const Direction d = directionBetween(i, f);
  // Interpolates in mired, as tempTint_to_xy() does, and converts to kelvin last. The tint is the
  // projection of the remaining offset onto the direction.
  return {1e6 / mix(a.mired, b.mired, f), ((u - mix(a.u, b.u, f)) * d.u + (v - mix(a.v, b.v, f)) * d.v) * kTintScale};
}

VL::TempTint VL::genericRGB_to_tempTint(const LXTriple& neutral) {
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  const auto [x, y, z] = LXMatrix3Apply(genericToXYZ(), neutral);
  if (x < 1e-20 && y < 1e-20 && z < 1e-20) return {kNone, kNone};
  return xy_to_tempTint({x / (x + y + z), y / (x + y + z)}, Isotherms::Corrected);
}

LXMatrix3 VL::tempTint_to_matrix(double temperature, double tint) {
  const LXTriple white = LXChromaticityToXYZ(tempTint_to_xy({temperature, tint}, Isotherms::Corrected));
  const LXMatrix3 toXYZ = genericToXYZ();
  LXMatrix3 scaled = toXYZ, fromXYZ;
  // Scaling the rows maps the chosen white to D50, which is where toXYZ puts the white of generic
  // RGB. Going back through fromXYZ then makes it neutral.
  for (int i = 0; i < 9; i++) scaled[i] *= LXWhiteD50[i / 3] / white[i / 3];
  LXMatrix3Invert(toXYZ, fromXYZ);
  const LXMatrix3 m = LXMatrix3Multiply(fromXYZ, scaled);
  // A temperature of 0, for example, gives infinite mired and then NaN.
  return std::all_of(m.begin(), m.end(), [](double v) { return std::isfinite(v); }) ? m : LXMatrix3Identity;
}
