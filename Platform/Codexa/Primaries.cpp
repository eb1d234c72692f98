/*
 * Compares primaries with a tolerance for rounding, and makes calibrated colour spaces from
 * primaries and one gamma for all channels.
 */
#include "Codexa/Primaries.h"

#include <cmath>

bool LXPrimariesAreAlike(const LXPrimaries& a, const LXPrimaries& b) {
  const auto near = [](LXChromaticity p, LXChromaticity q) { return std::hypot(p.x - q.x, p.y - q.y) < 0.002; };
  return near(a.red, b.red) && near(a.green, b.green) && near(a.blue, b.blue) && near(a.white, b.white);
}

Ref<LXColorSpace> LXColorSpaceWithPrimaries(const LXPrimaries& p, double gamma) {
  const LXMatrix3 toXYZ = LXPrimariesToXYZ(p);
  LXCalibratedRGBData data{LXChromaticityToXYZ(p.white), {}, {gamma, gamma, gamma}, {}};
  // Transposes from rows of X, Y and Z to one triple per primary: entry 1, red's Y, comes from
  // toXYZ[3].
  for (size_t i = 0; i < 9; i++) data.matrix[i] = toXYZ[i % 3 * 3 + i / 3];
  return LXColorSpaceCreateCalibratedRGB(data);
}
