// Evaluates and inverts tone curves. Only for the colour layers.
#pragma once
#include "Lattix/Color/ColorConversion.h"

double lxEvaluateCurve(const LXColorTRCFunction&, double x);
// The inverse of a curve is lxCurveBeforeInverse(), followed by lxInverseCurve(). For sampled curves the first one is a
// power, because dark values need most of the inverse table.
Ref<LXColorTRC> lxCurveBeforeInverse(const LXColorTRC&);
Ref<LXColorTRC> lxInverseCurve(const LXColorTRC&);
bool lxCurveIsLinear(const LXColorTRC&);
// The parametric curve that matches a table of values for 0 to 1. If there is none, a sampled curve.
Ref<LXColorTRC> lxCurveFromSamples(std::vector<float> samples);
inline constexpr size_t kLXCurveSamples = 1025;

Ref<LXColorTRC> lxPowerCurve(double gamma);
const Ref<LXColorTRC>& lxLinearCurve();
const Ref<LXColorTRC>& lxSRGBCurve();

// From L* to Y, both from 0 to 1.
double lxLightFromLightness(double);

// SMPTE ST 2084 (PQ): converts a luminance, relative to 10,000 cd/m², to a signal and back.
double lxPQFromLight(double light);
double lxLightFromPQ(double signal);
