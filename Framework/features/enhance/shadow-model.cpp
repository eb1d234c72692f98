// How much a photo's shadows are lifted. This is a linear model; its features are taken from two histograms at a few
// levels: that of the luminance, and that of the steps between neighbouring pixels.
#include <cmath>
#include <cstdio>
#include <numeric>

#include "Velorin/VLEnhancementCalculation.h"
#include "filters/filter-kit.h"

namespace {

using Bins = decltype(VLEnhancementHistogram::values);
using Analysis = std::array<double, VLEnhancementCalculation::kShadowsAnalysisCount>;

// Fitted so that tone curve and shadows together restore good photos that were spoiled. All other weights are 0, among
// them those of the histogram's peak: if two peaks are nearly as high, the highest one changes from frame to frame of a
// video.
constexpr struct {
  size_t index;
  double weight;
} kWeights[] = {{0, 0.09515408}, {2, 0.09515408}, {55, 8.226}, {60, -5.437}, {111, 1.447}, {181, -0.434}, {189, 0.423}};

// Overlapping ranges of levels, whose weight rises from `start` to `top` and falls from `down` to `end`.
constexpr struct Segment {
  size_t start, top, down, end;

  double sumOf(const Bins& bins) const {
    double sum = 0;
    for (size_t i = start; i < top; i++) sum += bins[i] * double(i - start) / double(top - start);
    for (size_t i = top; i < down; i++) sum += bins[i];
    for (size_t i = down; i < end; i++) sum += bins[i] * double(end - i) / double(end - down);
    return sum;
  }
} kSegments[] = {{0, 0, 12, 25}, {5, 12, 76, 89}, {64, 76, 153, 179}, {128, 153, 256, 256}};

// The levels at which features are taken: the peak of the steps, the levels on both sides of it where they fall to a
// half, and two levels that follow the tone curve.
struct Levels {
  size_t peak, above, below, quarter, half;
};

Levels tellingLevels(const Bins& steps, double black, double range) {
  const auto peak = size_t(std::ranges::max_element(steps) - steps.begin());
  size_t above = peak, below = peak;
  while (above < 255 && !(steps[above] < steps[peak] / 2)) above++;
  while (below > 0 && !(steps[below] < steps[peak] / 2)) below--;
  const auto following = [&](int level) {
    return size_t(within(std::round((std::round(black * 255) + level) * range), 0, 255));
  };
  return {peak, above, below, following(64), following(128)};
}

// Writes seven values of one measure. Each is followed by its differences from, and its products with, itself and the
// later ones.
template <class Measure>
double* putGroup(double* out, double first, double segmentSum, const Levels& levels, const Measure& at) {
  const double values[] = {first,      at(levels.peak),    at(levels.above), at(levels.below),
                           segmentSum, at(levels.quarter), at(levels.half)};
  for (size_t r = 0; r < std::size(values); r++) {
    *out++ = values[r];
    for (size_t t = r; t < std::size(values); t++) {
      *out++ = values[r] - values[t];
      *out++ = values[r] * values[t];
    }
  }
  return out;
}

}  // namespace

size_t VLEnhancementCalculation::putShadowsAnalysisInto(std::span<double, kShadowsAnalysisCount> analysis) const {
  if (!lumHist_ || !borderHist_) return 0;
  const Bins &luminance = lumHist_->values, &steps = borderHist_->values;
  Bins darker;
  std::partial_sum(luminance.begin(), luminance.end(), darker.begin());
  const double black = curvePointAtIndex(0).x, white = curveCount() ? curvePointAtIndex(4).x : 1;
  const Levels levels = tellingLevels(steps, black, white - black);

  double* out = analysis.data();
  const Segment* segment = kSegments;
  const auto put = [&](double first, const auto& at) {
    out = putGroup(out, first, segment++->sumOf(steps), levels, at);
  };
  put(1, [](size_t level) { return double(level) / 256; });
  for (const Bins* bins : {&steps, &luminance}) {
    const double largest = std::ranges::max(*bins);
    put(largest, [&](size_t level) { return largest > 0 ? (*bins)[level] / largest : 0; });
  }
  put(1, [&](size_t level) { return darker[level]; });
  return analysis.size();
}

void VLEnhancementCalculation::setShadows(double min, double max, double zeroExposure) {
  minShadow_ = std::fmin(min, 0);
  maxShadow_ = std::fmax(max, 0);
  exposureValueAtZeroShadow_ = zeroExposure;
}

std::optional<double> VLEnhancementCalculation::rawShadow() const {
  Analysis analysis;
  if (!putShadowsAnalysisInto(analysis)) return std::nullopt;
  double amount = 0;
  for (const auto& [index, weight] : kWeights) amount += weight * analysis[index];
  const bool hasSteps = std::ranges::max(borderHist_->values) > 0;
  amount = hasSteps ? std::fmax(std::fmin(amount, maxShadow_), minShadow_) : maxShadow_;
  if (exposureValueAtZeroShadow_ > 0)
    amount = std::fmin(amount, std::fmax(0, maxShadow_ * (1 - exposureValue_ / exposureValueAtZeroShadow_)));
  return amount;
}

std::optional<double> VLEnhancementCalculation::shadow() const {
  const std::optional<double> raw = rawShadow();
  return raw ? std::optional(0.6 * std::tanh(within(*raw, 0, 1))) : std::nullopt;
}

void VLEnhancementCalculation::printAnalysis() const {
  Analysis analysis;
  for (const double value : std::span(analysis).first(putShadowsAnalysisInto(analysis))) std::printf("%.6f\t", value);
}

void VLEnhancementCalculation::printHistogramsDownsampledTo(unsigned) const {
  printAnalysis();
  std::printf("\n");
}
