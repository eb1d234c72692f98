// Arithmetic of tone curves. For the colour layers only.
#pragma once
#include "Lattix/ColorConversion.h"

double lxEvaluateCurve(const LXColorTRCFunction&, double x);
// Undoing a curve takes these two, one after the other. Dark light needs most of an inverse table, so a power spreads
// it out first.
Ref<LXColorTRC> lxCurveBeforeInverse(const LXColorTRC&);
Ref<LXColorTRC> lxInverseCurve(const LXColorTRC&);
bool lxCurveIsLinear(const LXColorTRC&);
// The parametric curve that a table of values over 0 to 1 was made from, or else a table as curves hold it.
Ref<LXColorTRC> lxCurveFromSamples(std::vector<float> samples);
inline constexpr size_t kLXCurveSamples = 1025;

Ref<LXColorTRC> lxPowerCurve(double gamma);
const Ref<LXColorTRC>& lxLinearCurve();
const Ref<LXColorTRC>& lxSRGBCurve();

// Between L* and Y, both from 0 to 1.
double lxLightFromLightness(double);

// SMPTE ST 2084: the signal for a luminance as a share of 10,000 cd/m², and back.
double lxPQFromLight(double light);
double lxLightFromPQ(double signal);
