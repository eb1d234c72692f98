#include "grain.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

namespace {

constexpr int kPeriod = 512, kSide = kPeriod + 2, kRowBytes = 2080;
constexpr double kGrainSizes[] = {0.45, 0.55, 0.75, 1.0};  // sigmas in pixels, for ISO 10, 50, 400 and 3200
constexpr double kDeviation = 34;                          // in steps of a byte

using Plane = std::vector<double>;
size_t indexOf(int x, int y) { return size_t((y + kPeriod) % kPeriod * kPeriod + (x + kPeriod) % kPeriod); }

// Around 0. The standard fixes the engine's numbers, but not those of its distributions.
Plane whiteNoise(std::mt19937& random) {
  Plane noise(kPeriod * kPeriod);
  for (double& v : noise) {
    v = static_cast<double>(random());
    v -= static_cast<double>(random());
  }
  return noise;
}

Plane blurredAlong(const Plane& plane, int dx, int dy, double sigma) {
  constexpr int kReach = 3;
  Plane result(plane.size());
  for (int k = -kReach; k <= kReach; ++k) {
    const double weight = std::exp(-k * k / (2 * sigma * sigma));
    for (int y = 0; y < kPeriod; ++y)
      for (int x = 0; x < kPeriod; ++x) result[indexOf(x, y)] += weight * plane[indexOf(x + k * dx, y + k * dy)];
  }
  return result;
}

double deviationOf(const Plane& plane) {
  return std::sqrt(std::inner_product(plane.begin(), plane.end(), plane.begin(), 0.0) / double(plane.size()));
}

}  // namespace

std::vector<uint8_t> grainTile() {
  std::vector<uint8_t> bytes(kSide * kRowBytes);
  // The same noise for all: between two speeds their grains are mixed, and unlike ones would cancel out in part.
  std::mt19937 random;
  const Plane noise = whiteNoise(random);
  for (int channel = 0; channel < 4; ++channel) {
    const double size = kGrainSizes[channel];
    const Plane grain = blurredAlong(blurredAlong(noise, 1, 0, size), 0, 1, size);
    const double scale = kDeviation / deviationOf(grain);
    for (int y = 0; y < kSide; ++y)
      for (int x = 0; x < kSide; ++x)
        bytes[size_t(y * kRowBytes + 4 * x + channel)] =
            static_cast<uint8_t>(std::clamp(128 + scale * grain[indexOf(x - 1, y - 1)], 0.0, 255.0));
  }
  return bytes;
}
