/*
 * Turns a pair of colour spaces into a series of callbacks, and recognises sRGB curves by their
 * numbers. The complete list of steps is built first, so preflight can see it whole. Then each
 * step goes, in order, to the callback for its kind until one returns false.
 */
#include "Lattix/Color/ColorConversion.h"

#include <cmath>

#include "Lattix/Color/ColorSteps.h"

BW_CLASS_IMPLEMENT(LXColorFunction, BWObject)
BW_CLASS_IMPLEMENT(LXColorTRC, LXColorFunction)
BW_CLASS_IMPLEMENT(LXColorMatrix, LXColorFunction)
BW_CLASS_IMPLEMENT(LXColorNxMTransform, LXColorFunction)

LXColorTRCFunction LXColorTRCGetFunction(const Ref<LXColorTRC>& c) { return c->function(); }

LXColorGammaID LXColorTRCGetGammaID(const LXColorTRCFunction& k) {
  const auto is = [&](const float(&p)[7]) {
    const float q[] = {k.g, k.a, k.b, k.c, k.d, k.e, k.f};
    // The negated comparison also rejects NaN.
    for (int i = 0; i < 7; i++)
      if (!(std::fabs(p[i] - q[i]) < 1e-5f)) return false;
    return true;
  };
  if (k.type == kLXColorTRCType3 && is({2.4f, 0.947867f, 0.0521327f, 0.0773994f, 0.04045f})) return kLXColorGammaSRGB;
  // In type 4 the factor 1.055 is inside the power, as 1.055^2.4, which is about 1.137119.
  if (k.type == kLXColorTRCType4 && is({0.4166667f, 1.137119f, 0, 12.92f, 0.0031308f, -0.055f, 0}))
    return kLXColorGammaSRGBInverse;
  return kLXColorGammaOther;
}

bool LXColorConversionInfoIterateColorSpaceFunctionsWithCallbacks(const Ref<LXColorSpace>& to,
                                                                  const Ref<LXColorSpace>& from,
                                                                  const LXColorConversionCallbacks& callbacks,
                                                                  const LXColorConversionOptions& options) {
  LXColorConversionSteps steps;
  if (!to || !from || !lxMakeSteps(from->definition(), to->definition(), options, steps)) return false;
  if (callbacks.preflight && !callbacks.preflight(steps)) return false;
  for (auto& step : steps) {
    // The callback for a step's kind must be set, as calling an empty std::function throws. Equal
    // spaces give no steps and return true.
    const bool taken = step.matrix      ? callbacks.matrix(step.matrix)
                       : step.transform ? callbacks.transform(step.transform)
                                        : callbacks.curve(step.curves);
    if (!taken) return false;
  }
  return true;
}
