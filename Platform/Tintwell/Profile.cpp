/*
 * Checks a description of colours, then builds an ICC profile with one curve for all channels.
 */
#include "Tintwell/Profile.h"

#include <cmath>

#include "Lattix/Color/Profile.h"
#include "Lattix/Color/ToneCurve.h"

static bool describesColors(const LXPrimaries& p) {
  for (const LXChromaticity c : {p.red, p.green, p.blue, p.white})
    if (!(c.x >= 0 && c.x <= 1 && c.y > 0 && c.y <= 1)) return false;
  // Twice the triangle's signed area, about 0.22 for sRGB. Near 0 the primaries lie on a line and
  // span no colours.
  const double area = (p.green.x - p.red.x) * (p.blue.y - p.red.y) - (p.blue.x - p.red.x) * (p.green.y - p.red.y);
  return std::fabs(area) > 1e-4;
}

Ref<BWData> TintwellMakeProfile(const TintwellDescription& d) {
  // The gamma must be in range even if the sRGB curve replaces it.
  if (!describesColors(d.primaries) || !(d.gamma > 0.01 && d.gamma < 100)) return nullptr;
  LXColorSpaceDefinition definition;
  definition.description = d.name;
  definition.decode.fill(d.sRGBCurve ? lxSRGBCurve() : lxPowerCurve(d.gamma));
  lxSetPrimaries(definition, d.primaries);
  return lxProfileFromDefinition(definition);
}
