#include "Quarn/Bank/GaussianSteps.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace {

using Taps = QKBGaussianSteps::Taps;
constexpr int kMostReach = QKBGaussianSteps::kMostReach;

// Variances in squared pixels: the blur of each reduction, in pixels of the larger image; the blur of enlarging, in
// pixels of the smaller one; and the most that one pass can add.
constexpr double kQuartering = 9.9225, kHalving = 3.0625, kEnlarging = 0.35809862195673, kPass = 100.0 / 9;
constexpr double kLeastLeft = kEnlarging + 0.000001;

Taps tapsOf(double variance, bool reduced) {
  Taps taps{};
  const double sigma = std::sqrt(variance);
  if (!reduced) {  // each tap is the integral of the Gaussian over its pixel
    const double a = 0.7071067811865476 / sigma;
    for (int i = 0; i <= kMostReach; ++i) taps[i] = 0.5 * (std::erf((0.5 - i) * a) - std::erf((-0.5 - i) * a));
  } else if (sigma < 0.570644) {  // too narrow to sample: a fitted formula
    taps[1] = std::max(0.0, 0.33 * variance + 0.14 * sigma - 0.036442);
    taps[0] = 1 - 2 * taps[1];
  } else {
    for (int i = 0; i <= kMostReach; ++i) taps[i] = std::exp(-i * i / (2 * variance)) / (2.5066282746310002 * sigma);
  }
  return taps;
}

// Drops outer taps that add up to less than `least`, and adds their weight to the outermost tap that remains. Returns
// the distance of that tap.
int trim(Taps& taps, double least) {
  double dropped = 0;
  for (int i = kMostReach; i > 0; --i) {
    if (dropped + taps[i] >= least) {
      taps[i] += dropped;
      return i;
    }
    dropped += std::exchange(taps[i], 0);
  }
  return 0;
}

}  // namespace

QKBGaussianSteps::QKBGaussianSteps(double sigma, bool shrinks) {
  double variance = sigma * sigma;
  const auto shrink = [&](int by, double blurred) {
    const double left = (variance - blurred) / (by * by);
    if (!shrinks || !(left >= kLeastLeft)) return false;
    variance = left, factor *= by;
    return true;
  };
  while (shrink(4, kQuartering)) quarterings++;
  while (shrink(2, kHalving)) halvings++;
  const bool reduced = factor > 1;
  if (reduced) variance -= kEnlarging;
  if (!(variance > 0.000001)) return;

  const double count = std::ceil(variance / kPass);
  taps = tapsOf(variance / count, reduced);
  reach = trim(taps, reduced ? 0.003f : 0.0015f);
  passes = reach ? static_cast<int>(count) : 0;
  // The samples of the curve add up to a little more than 1, or to less if the curve reaches beyond the last tap.
  const double sum = taps[0] + 2 * std::accumulate(taps.begin() + 1, taps.end(), 0.0);
  for (double& tap : taps) tap /= sum;
}
