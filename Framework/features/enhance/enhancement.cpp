// Works out the inputs of VLFaceBalance, VLVibrance and VLToneCurve.
#include <numeric>

#include "Velorin/VLEnhancementCalculation.h"
#include "filters/color/enhance/skin-colors.h"

namespace {

// A percentile: the level, from 0 to 1, below which this part of the pixels lies.
double levelBelow(const VLEnhancementHistogram& histogram, double part) {
  const auto& bins = histogram.values;
  double missing = part * std::accumulate(bins.begin(), bins.end(), 0.0);
  for (size_t level = 0; level < bins.size(); missing -= bins[level++])
    if (bins[level] >= missing && bins[level] > 0) return (double(level) + missing / bins[level]) / 256;
  return 0;
}

// Returns how many of the unused levels at one end of the histogram the curve cuts off: the more there are, the smaller
// the fraction.
double cutOf(double unused) { return unused * std::clamp(1 - 0.8 * unused, 0.6, 1.0); }

// A quartile, drawn towards the middle between its neighbours on the curve.
double quarterPoint(double quartile, double low, double high) {
  const double span = high - low;
  return ((span + 1) * (low + high) + quartile) / (2 * span + 3);
}

}  // namespace

void VLEnhancementCalculation::setFaceColorFromChroma(VLChroma color) { faceColor_ = color; }

std::optional<double> VLEnhancementCalculation::faceBalanceStrength() const {
  return faceColor_ ? std::optional(1.0) : std::nullopt;
}

std::optional<double> VLEnhancementCalculation::faceBalanceWarmth() const {
  return faceColor_ ? std::optional(bestWarmth(*faceColor_)) : std::nullopt;
}

double VLEnhancementCalculation::bestWarmth(VLChroma chroma, double* percentChange) {
  if (percentChange) {
    const LXPoint color{chroma.i, chroma.q}, line = faceBalanceOutdoorIQ - faceBalanceIndoorIQ;
    const double nearest = within(dot(color - faceBalanceIndoorIQ, line) / dot(line, line), 0, 1);
    *percentChange = length(color - skinOfWarmth(0.25 + 0.75 * nearest)) / length(line);
  }
  return 0.5;
}

// Strongest if the most saturated 2 % of the image have about a third of full saturation: grayer images are meant to be
// gray. A colour cast on the faces weakens it, because vibrance would increase the cast.
std::optional<double> VLEnhancementCalculation::vibrance() const {
  if (!satHist_) return std::nullopt;
  size_t level = 255;
  for (double above = 0; level > 1; level--)
    if ((above += satHist_->values[level]) >= 0.02) break;
  const double room = double(256 - level) / 255;
  double cast = 0;
  if (faceColor_) bestWarmth(*faceColor_, &cast);
  return 3.2 * std::fmax(1 - cast, 0) * std::pow(room, 3) * std::pow(1 - room, 1.6);
}

void VLEnhancementCalculation::setCurvePercent(double percent) { curvePercent_ = std::fmax(std::fmin(percent, 1), 0); }

LXPoint VLEnhancementCalculation::curvePointAtIndex(size_t index) const {
  if (!rgbSumHist_) return {};
  const auto level = [&](double part) { return levelBelow(*rgbSumHist_, part); };
  const double black = cutOf(level(0.001)), white = 1 - cutOf(1 - level(0.999)) / 2, median = level(0.5);
  const double dark = quarterPoint(level(0.25), black, median), light = quarterPoint(level(0.75), median, white);

  const auto stretched = [&](double x) { return (x - black) / (white - black); };
  const double middle = stretched(median);
  const LXPoint points[] = {
      {black, 0},
      {dark, std::lerp(stretched(dark), std::fmin(stretched(dark), middle / 2), curvePercent_)},
      {median, middle},
      {light, std::lerp(stretched(light), std::fmax(stretched(light), (middle + 1) / 2), curvePercent_)},
      {white, 1}};
  return points[index % std::size(points)];
}
