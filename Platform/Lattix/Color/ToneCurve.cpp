/*
 * Evaluates, inverts and recognises the tone curves that turn encoded values into light.
 * lxEvaluateCurve handles all types, formulas as well as samples. lxCurveFromSamples replaces a
 * table with a known formula where they hardly differ, because a formula has an exact inverse. The
 * inverse of a table is a table again, and its input must first go through the curve from
 * lxCurveBeforeInverse.
 */
#include "Lattix/Color/ToneCurve.h"

#include <algorithm>
#include <cmath>

double lxPQFromLight(double light) {
  // Light of 1 is the peak of PQ and gives a signal of 1, since both sums are then 19.6875.
  // Negative light counts as black.
  const double y = std::pow(std::max(light, 0.0), 0.1593017578125);
  return std::pow((0.8359375 + 18.8515625 * y) / (1 + 18.6875 * y), 78.84375);
}

double lxLightFromPQ(double signal) {
  const double y = std::pow(std::clamp(signal, 0.0, 1.0), 1 / 78.84375);
  // Signals below that of black would make the numerator negative, so it stops at 0. The clamp
  // above keeps the divisor at 0.164 or more.
  return std::pow(std::max(y - 0.8359375, 0.0) / (18.8515625 - 18.6875 * y), 1 / 0.1593017578125);
}

double lxLightFromLightness(double lightness) {
  // Lightness goes from 0 to 1 here, not to 100. Both parts give about 0.00886 at 0.08.
  return lightness > 0.08 ? std::pow((lightness + 0.16) / 1.16, 3) : lightness * 27 / 243.89;
}

// HLG of ITU-R BT.2100.
static constexpr double kA = 0.17883277, kB = 0.28466892, kC = 0.55991073;
// The two parts meet at light 1/12 and signal 0.5.
static double hlgFromLight(double y) { return y < 1 / 12.0 ? std::sqrt(3 * y) : kA * std::log(12 * y - kB) + kC; }
static double lightFromHLG(double x) { return x < 0.5 ? x * x / 3 : (std::exp((x - kC) / kA) + kB) / 12; }

static double readSamples(std::span<const float> samples, double x) {
  if (samples.empty()) return x;
  const double u = std::clamp(x, 0.0, 1.0) * static_cast<double>(samples.size() - 1);
  const size_t i = static_cast<size_t>(u);
  if (i + 1 >= samples.size()) return samples.back();
  return samples[i] + (samples[i + 1] - samples[i]) * (u - static_cast<double>(i));
}

double lxEvaluateCurve(const LXColorTRCFunction& k, double x) {
  // Colours outside the gamut have negative components. Symmetric curves preserve them. They also keep noise around
  // black small, so that its average stays black.
  if (x < 0 && (k.type == kLXColorTRCPower || LXColorTRCGetGammaID(k) != kLXColorGammaOther))
    return -lxEvaluateCurve(k, -x);
  // A negative base with a fractional exponent would give NaN, hence the limit at 0.
  const auto power = [&] { return std::pow(std::max(k.a * x + k.b, 0.0), k.g); };
  // The power part of types 1 and 2 starts here. The test for b = 0 also avoids 0 / 0 for curves
  // that leave a at 0.
  const double lower = k.b == 0 ? 0 : -k.b / k.a;
  switch (k.type) {
    case kLXColorTRCPower: return k.g == 1 ? x : std::pow(x, k.g);
    case kLXColorTRCType1: return x >= lower ? power() : 0;
    case kLXColorTRCType2: return x >= lower ? power() + k.c : k.c;
    case kLXColorTRCType3: return x >= k.d ? power() : k.c * x;
    case kLXColorTRCType4: return x >= k.d ? power() + k.e : k.c * x + k.f;
    case kLXColorTRCSampled: return readSamples(k.samples, x);
    case kLXColorTRCPQ: return std::copysign(lxLightFromPQ(std::fabs(x)) * k.f, x);
    case kLXColorTRCPQInverse: return std::copysign(lxPQFromLight(std::fabs(x) * k.f), x);
    case kLXColorTRCHLGInverse:
      // A nonzero e limits the signal to the range from 0 to 1; otherwise larger signals continue
      // along the curve.
      if (k.e != 0) x = std::clamp(x, 0.0, 1.0);
      return std::copysign(lightFromHLG(std::fabs(x)) * 12 * k.d, x);
    case kLXColorTRCHLG: return std::copysign(hlgFromLight(std::fabs(x) * k.e), x);
  }
  return x;
}

static Ref<LXColorTRC> type3(double g, double a, double b, double c, double d) {
  return make<LXColorTRC>(LXColorTRCFunction{kLXColorTRCType3, static_cast<float>(g), static_cast<float>(a),
                                             static_cast<float>(b), static_cast<float>(c), static_cast<float>(d)});
}

Ref<LXColorTRC> lxPowerCurve(double gamma) {
  return gamma == 1 ? lxLinearCurve()
                    : make<LXColorTRC>(LXColorTRCFunction{kLXColorTRCPower, static_cast<float>(gamma)});
}

const Ref<LXColorTRC>& lxLinearCurve() {
  // Never destroyed, so the reference stays valid while the program exits. The other shared curves
  // do the same.
  static const auto& curve = *new Ref<LXColorTRC>(make<LXColorTRC>(LXColorTRCFunction{}));
  return curve;
}

const Ref<LXColorTRC>& lxSRGBCurve() {
  static const auto& curve = *new Ref<LXColorTRC>(type3(2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045));
  return curve;
}

bool lxCurveIsLinear(const LXColorTRC& curve) {
  return curve.function().type == kLXColorTRCPower && curve.function().g == 1;
}

constexpr double kTablePower = 2.2;

// To be applied to light before the curve from lxInverseCurve. Inverse tables are spaced evenly in
// light^(1 / 2.2), which puts more entries into the dark part, where these curves are steep.
// Formulas need no such step. The exponent must match the one in inverseSamples.
Ref<LXColorTRC> lxCurveBeforeInverse(const LXColorTRC& curve) {
  static const auto& power = *new Ref<LXColorTRC>(lxPowerCurve(1 / kTablePower));
  return curve.function().type == kLXColorTRCSampled ? power : lxLinearCurve();
}

// Curves of displays may reach white before their end. White is then converted to the end, even if rounding made it
// slightly darker.
static std::vector<float> inverseSamples(std::span<const float> samples) {
  std::vector<float> result(kLXCurveSamples);
  const double last = static_cast<double>(samples.size() - 1);
  const bool endsFlat = samples[samples.size() - 2] >= samples.back();
  const auto light = [](size_t i) { return std::pow(static_cast<double>(i) / (kLXCurveSamples - 1), kTablePower); };
  size_t j = 0;
  for (size_t i = 0; i < kLXCurveSamples; i++) {
    const double y = light(i);
    // Looks one entry ahead, so the entry just below white gives 1 as well, and interpolation
    // between the two stays at 1.
    if (endsFlat && light(i + 1) >= samples.back()) {
      result[i] = 1;
      continue;
    }
    while (j + 2 < samples.size() && samples[j + 1] < y) j++;
    // The wanted light rises with i, so j never has to go back. For the samples 0, 0.2 and 1,
    // light of 0.6 gives (1 + 0.5) / 2 = 0.75, the reverse of readSamples. Equal neighbours would
    // divide by zero and take the lower position.
    const double low = samples[j], high = samples[j + 1];
    result[i] = static_cast<float>(std::clamp((j + (high > low ? (y - low) / (high - low) : 0)) / last, 0.0, 1.0));
  }
  return result;
}

Ref<LXColorTRC> lxInverseCurve(const LXColorTRC& curve) {
  const LXColorTRCFunction& k = curve.function();
  if (k.type == kLXColorTRCSampled) return make<LXColorTRC>(inverseSamples(k.samples));
  if (k.type == kLXColorTRCPower) return lxPowerCurve(1.0 / k.g);
  // y = (a·x + b)^g + e is inverted to x = (A·y - A·e)^(1/g) - b/a with A = a^-g. The linear part is inverted too.
  const double scale = std::pow(k.a, -static_cast<double>(k.g)), offset = -k.b / static_cast<double>(k.a);
  double added = 0, line = 0, lineOffset = offset, start = 0;
  switch (k.type) {
    case kLXColorTRCType1: break;
    // Up to c the curve is constant, so there is no line to invert. Such values go to -b / a,
    // where the power part begins.
    case kLXColorTRCType2: start = added = k.c; break;
    case kLXColorTRCType3:
    case kLXColorTRCType4:
      if (k.type == kLXColorTRCType4) added = k.e;
      // The inverse changes parts at the value that the linear part reaches at d. A flat line has
      // no inverse, so its values become 0.
      start = static_cast<double>(k.c) * k.d + k.f;
      line = k.c == 0 ? 0 : 1 / static_cast<double>(k.c);
      lineOffset = k.c == 0 ? 0 : -k.f / static_cast<double>(k.c);
      break;
    // The curves of PQ and HLG are not inverted here.
    default: return nullptr;
  }
  return make<LXColorTRC>(LXColorTRCFunction{
      kLXColorTRCType4, static_cast<float>(1.0 / k.g), static_cast<float>(scale), static_cast<float>(-added * scale),
      static_cast<float>(line), static_cast<float>(start), static_cast<float>(offset), static_cast<float>(lineOffset)});
}

// The largest difference, measured after a gamma of 2.2, which is closer to perception. The darkest values are ignored,
// since rounding makes the table's entries inaccurate there.
static double difference(std::span<const float> samples, const LXColorTRC& curve) {
  double worst = 0;
  for (int i = 5; i <= 256; i++) {
    const double x = i / 256.0;
    const double a = std::max(readSamples(samples, x), 0.0), b = std::max(lxEvaluateCurve(curve.function(), x), 0.0);
    worst = std::max(worst, std::fabs(std::pow(a, 1 / 2.2) - std::pow(b, 1 / 2.2)));
  }
  return worst;
}

Ref<LXColorTRC> lxCurveFromSamples(std::vector<float> samples) {
  constexpr double kHalfStepOf8Bits = 0.5 / 255;
  const double middle = readSamples(samples, 0.5);
  const Ref<LXColorTRC> candidates[] = {
      lxSRGBCurve(),
      middle > 0 && middle < 1 ? lxPowerCurve(std::round(std::log(middle) / std::log(0.5) * 1000) / 1000) : nullptr,
      type3(3, 1 / 1.16, 0.16 / 1.16, 27 / 243.89, 0.08),         // CIE lightness
      type3(1 / 0.45, 1 / 1.099, 0.099 / 1.099, 1 / 4.5, 0.081),  // ITU-R 709
  };
  for (auto& candidate : candidates)
    if (candidate && difference(samples, *candidate) < kHalfStepOf8Bits) return candidate;
  if (samples.size() == kLXCurveSamples) return make<LXColorTRC>(std::move(samples));
  std::vector<float> resampled(kLXCurveSamples);
  for (size_t i = 0; i < kLXCurveSamples; i++)
    resampled[i] = static_cast<float>(readSamples(samples, static_cast<double>(i) / (kLXCurveSamples - 1)));
  return make<LXColorTRC>(std::move(resampled));
}
