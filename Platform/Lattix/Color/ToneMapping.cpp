/*
 * Builds the transforms that scale light of high dynamic range as packed bytes, and evaluates them
 * and 3-D tables for a single colour. The three builders store parameters that
 * lxEvaluateTransform() and its helpers read back by the same offsets, so a layout must change on
 * both sides at once. Apart from the tables, a transform gives one factor for the whole pixel,
 * which keeps the ratios between its components. The roll-off exists twice: RollOff fills the
 * table of lxLuminanceGain(), and pqToneMapping() computes the same cubic from stored parameters.
 */
#include "Lattix/Color/ToneMapping.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Lattix/Color/ToneCurve.h"

static std::vector<std::byte> bytesOf(std::span<const float> values) {
  std::vector<std::byte> bytes(values.size_bytes());
  std::memcpy(bytes.data(), values.data(), bytes.size());
  return bytes;
}

Ref<LXColorNxMTransform> lxLuminancePower(const LXTriple& w, double exponent, double gain) {
  const float p[] = {static_cast<float>(exponent), static_cast<float>(gain), static_cast<float>(w[0]),
                     static_cast<float>(w[1]),     static_cast<float>(w[2]), 0};
  return make<LXColorNxMTransform>(kLXColorNxMHLGLuminance, 0, bytesOf(p));
}

// The roll-off of ITU-R BT.2390 from a mastering display to a dimmer one, on PQ signals.
struct RollOff {
  // The peak is a PQ signal, while target and knee are fractions of it. A target of 0.8 puts the
  // knee at 1.5 · 0.8 - 0.5 = 0.7, and a target of 1 puts it at 1.
  double peak, target, knee;
  RollOff(double mastered, double brightest) {
    peak = lxPQFromLight(mastered / kLXPQPeak);
    target = std::min(lxPQFromLight(brightest / kLXPQPeak) / peak, 1.0);
    knee = 1.5 * target - 0.5;
  }
  double operator()(double signal) const {
    const double e = signal / peak;
    if (e < knee || knee >= 1) return signal;
    if (e >= 1) return peak * target;  // the signal exceeds the mastering display's peak
    // A cubic that leaves the knee with slope 1, so that there is no kink, and reaches the target
    // with slope 0. With a knee of 0.7 and a target of 0.8, e = 0.85 gives x = 0.5 and 0.35 +
    // 0.0375 + 0.4 = 0.7875.
    const double x = (e - knee) / (1 - knee), x2 = x * x, x3 = x2 * x;
    return peak * ((2 * x3 - 3 * x2 + 1) * knee + (x3 - 2 * x2 + x) * (1 - knee) + (3 * x2 - 2 * x3) * target);
  }
};

// Parameters: 0 and 1 are the exponents of PQ, 2 to 4 its constants. As PQ signals: 5 and 6 are peak and black of the
// mastering display, 7 and 8 the maximum and minimum of the target, 9 is the knee, and 10 is 1 over the range above the
// knee. 14 to 17 are weights.
Ref<LXColorNxMTransform> lxPQToneMapping(double white, double peak) {
  const RollOff curve(peak, white);
  float p[18] = {0.1593017578125f, 78.84375f, 0.8359375f, 18.8515625f, 18.6875f};
  p[5] = static_cast<float>(curve.peak);
  p[7] = static_cast<float>(curve.target);
  p[9] = static_cast<float>(curve.knee);
  // The lower bound prevents a division by zero when the knee is 1.
  p[10] = static_cast<float>(1 / std::max(1 - curve.knee, 1e-4));
  // Weights 14 to 16 stay 0, so weighted() returns the largest component.
  p[17] = 1;
  return make<LXColorNxMTransform>(kLXColorNxMPQToneMapping, 0, bytesOf(p));
}

Ref<LXColorNxMTransform> lxLuminanceGain(double white, double headroom, double peak) {
  constexpr uint64_t count = kLXCurveSamples;
  const RollOff curve(peak, white * headroom);
  // The 7 floats take 28 bytes and the count 8, hence the 36.
  std::vector<std::byte> data(36 + count * sizeof(float));
  float p[7] = {static_cast<float>(kLXPQPeak / white), static_cast<float>(headroom)};
  // As the weight of the largest component, this turns multiples of white into fractions of
  // kLXPQPeak, the unit of the table's index.
  p[5] = static_cast<float>(white / kLXPQPeak);
  p[6] = 1;
  std::memcpy(data.data(), p, sizeof p);
  std::memcpy(data.data() + 28, &count, sizeof count);
  for (uint64_t i = 0; i < count; i++) {
    // The first entry is computed for 0.01 of a step instead of 0, because the gain is divided by
    // the light.
    const double light = std::max(static_cast<double>(i), 0.01) / (count - 1);
    // With a knee of 1 the curve returns its input unchanged, so the limit is needed here.
    const double mapped = std::min(lxLightFromPQ(curve(lxPQFromLight(light))), white * headroom / kLXPQPeak);
    const float gain = static_cast<float>(std::min(mapped / light, 1.0));
    std::memcpy(data.data() + 36 + i * sizeof gain, &gain, sizeof gain);
  }
  return make<LXColorNxMTransform>(kLXColorNxMLuminanceGain, 0, std::move(data));
}

// Negative components count as 0.
static LXTriple lightOf(const LXTriple& v) { return {std::max(v[0], 0.0), std::max(v[1], 0.0), std::max(v[2], 0.0)}; }

static double weighted(const float* w, const LXTriple& v) {
  return w[0] * v[0] + w[1] * v[1] + w[2] * v[2] + w[3] * std::max({v[0], v[1], v[2]});
}

static double luminancePower(const float* p, const LXTriple& rgb) {
  // Negative components are left out of the luminance only; the caller still scales them. The
  // lower bound keeps the power finite for black if the exponent is negative.
  return p[1] * std::pow(std::max(weighted(p + 2, lightOf(rgb)), 1e-4), p[0]);
}

static double pqToneMapping(const float* p, const LXTriple& rgb) {
  const double light = weighted(p + 14, rgb);
  if (light == 0) return 1;
  double e = lxPQFromLight(light / kLXPQPeak) / p[5];
  if (e >= p[9]) {
    const double x = std::min((e - p[9]) * p[10], 1.0), x2 = x * x, x3 = x2 * x;
    e = (2 * x3 - 3 * x2 + 1) * p[9] + (x3 - 2 * x2 + x) * (1 - p[9]) + (3 * x2 - 2 * x3) * p[7];
  }
  return lxLightFromPQ(e * p[5]) * kLXPQPeak / light;
}

static double luminanceGain(const std::byte* data, const LXTriple& rgb) {
  float p[7];
  uint64_t count;
  std::memcpy(p, data, sizeof p);
  // Byte 28 isn't a multiple of 8, so the count is copied rather than read in place.
  std::memcpy(&count, data + 28, sizeof count);
  const LXColorTRCFunction table{.type = kLXColorTRCSampled,
                                 .samples = {reinterpret_cast<const float*>(data + 36), count}};
  return lxEvaluateCurve(table, weighted(p + 2, rgb)) * p[6];
}

// Interpolates in a 3-D table: between the eight corners of the cell, or between those of the tetrahedron that contains
// the colour and the cell's gray diagonal.
static void readGrid(const LXColorNxMTransformFunction& t, LXTriple& rgb) {
  const float* samples = static_cast<const float*>(t.data);
  std::array<size_t, 3> cell;
  LXTriple part, sum{};
  for (size_t i = 0; i < 3; i++) {
    const double u = std::clamp(rgb[i], 0.0, 1.0) * static_cast<double>(t.gridPoints - 1);
    // The last point belongs to the cell before it: with 33 points, 1.0 gives u = 32, cell 31 and
    // part 1. This needs at least 2 points.
    cell[i] = std::min(static_cast<size_t>(u), t.gridPoints - 2);
    part[i] = u - static_cast<double>(cell[i]);
  }
  const auto add = [&](double weight, size_t r, size_t g, size_t b) {
    const size_t at = ((cell[2] + b) * t.gridPoints + cell[1] + g) * t.gridPoints + cell[0] + r;
    for (size_t i = 0; i < 3; i++) sum[i] += weight * samples[at * 4 + i];
  };
  if (t.format == kLXColorNxMGrid) {
    for (size_t corner = 0; corner < 8; corner++) {
      double weight = 1;
      for (size_t i = 0; i < 3; i++) weight *= corner >> i & 1 ? part[i] : 1 - part[i];
      add(weight, corner & 1, corner >> 1 & 1, corner >> 2);
    }
  } else {
    std::array<size_t, 3> order{0, 1, 2}, at{};
    // Walks from the cell's lowest corner to its highest, along the axis with the largest part
    // first. Parts of 0.2, 0.7 and 0.4 give the weights 0.3 for the lowest corner, 0.3 after
    // green, 0.2 after blue and 0.2 after red. Equal parts leave weight on the two gray corners
    // alone.
    std::ranges::sort(order, [&](size_t a, size_t b) { return part[a] > part[b]; });
    add(1 - part[order[0]], 0, 0, 0);
    for (size_t i = 0; i < 3; i++) {
      at[order[i]] = 1;
      add(part[order[i]] - (i < 2 ? part[order[i + 1]] : 0), at[0], at[1], at[2]);
    }
  }
  rgb = sum;
}

void lxEvaluateTransform(const LXColorNxMTransformFunction& t, LXTriple& rgb) {
  const float* p = static_cast<const float*>(t.data);
  double scale = 1;
  if (t.format == kLXColorNxMPQToneMapping || t.format == kLXColorNxMLuminanceGain) rgb = lightOf(rgb);
  switch (t.format) {
    case kLXColorNxMGrid:
    case kLXColorNxMTetrahedra: return readGrid(t, rgb);
    case kLXColorNxMHLGLuminance: scale = luminancePower(p, rgb); break;
    case kLXColorNxMPQToneMapping: scale = pqToneMapping(p, rgb); break;
    case kLXColorNxMLuminanceGain: scale = luminanceGain(static_cast<const std::byte*>(t.data), rgb); break;
  }
  for (double& v : rgb) v *= scale;
}
