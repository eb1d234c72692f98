// The inputs of VLFaceBalance, VLVibrance and VLToneCurve.
#include <numeric>

#include "Velorin/VLEnhancementCalculation.h"
#include "enhance/skin-light.h"
#include "filters/color/skin-colors.h"

namespace {

// The level, from 0 to 1, below which that part of the picture lies.
double levelBelow(const VLEnhancementHistogram& histogram, double part) {
  const auto& bins = histogram.values;
  double missing = part * std::accumulate(bins.begin(), bins.end(), 0.0);
  for (size_t level = 0; level < bins.size(); missing -= bins[level++])
    if (bins[level] >= missing && bins[level] > 0) return (double(level) + missing / bins[level]) / 256;
  return 0;
}

// How much of the unused levels at one end the curve cuts off: the less of them, the more they are.
double cutOf(double unused) { return unused * std::clamp(1 - 0.8 * unused, 0.6, 1.0); }

// The levels that the curve makes black and white.
struct Ends {
  double black, white;
};

// Cutting alone would leave very flat and dark pictures nearly so, and go on each time they are enhanced. So no more
// than some of the result stays unused, as far as the contrast may grow: not where the brightness hardly varies, since
// that is rather a wall or the sky, whose noise and cast would show.
Ends endsOf(double darkest, double lightest, double rangeOfLuminance) {
  constexpr double kUnusedDark = 0.1, kUnusedLight = 0.22, kUnused = kUnusedDark + kUnusedLight;
  constexpr double kWall = 0.08, kPicture = 0.2, kMostGain = 4;
  const double range = lightest - darkest;
  const double gain = std::lerp(1, kMostGain, std::clamp((rangeOfLuminance - kWall) / (kPicture - kWall), 0.0, 1.0));
  const double span = std::fmax(range / (1 - kUnused), 1 / gain);
  const double black = darkest - (span - range) * kUnusedDark / kUnused;
  return {std::fmax(cutOf(darkest), black), std::fmin(1 - cutOf(1 - lightest) / 2, black + span)};
}

// Products, pages and screens stand on a ground that is white already. It tells nothing of the light that they need,
// and beside it all the rest would count as too light. 1 from 70 % of the picture on.
double whiteGroundOf(const VLEnhancementHistogram& histogram) {
  constexpr ptrdiff_t kWhite = 242;
  const auto& bins = histogram.values;
  const double part =
      std::accumulate(bins.begin() + kWhite, bins.end(), 0.0) / std::accumulate(bins.begin(), bins.end(), 0.0);
  return part > 0.3 ? std::fmin((part - 0.3) / 0.4, 1) : 0;
}

// A quartile, drawn towards the middle between its neighbours on the curve.
double quarterPoint(double quartile, double low, double high) {
  const double span = high - low;
  return ((span + 1) * (low + high) + quartile) / (2 * span + 3);
}

}  // namespace

void VLEnhancementCalculation::setFaceColorFromChroma(VLChroma color) { faceColor_ = color; }

std::optional<double> VLEnhancementCalculation::faceBalanceStrength() const {
  return faceColor_ && !toned_ ? std::optional(VL::Enhance::shareOfNaturalLight(*faceColor_)) : std::nullopt;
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

// Most for a picture whose most vivid fiftieth is about a third saturated: grey ones are meant to be so. A cast on the
// faces would only grow.
std::optional<double> VLEnhancementCalculation::vibrance() const {
  if (!satHist_) return std::nullopt;
  if (toned_) return 0;
  size_t level = 255;
  for (double above = 0; level > 1; level--)
    if ((above += satHist_->values[level]) >= 0.02) break;
  const double room = double(256 - level) / 255;
  double cast = 0;
  if (faceColor_) bestWarmth(*faceColor_, &cast);
  return 3.2 * std::fmax(1 - cast * faceBalanceStrength().value_or(0), 0) * std::pow(room, 3) * std::pow(1 - room, 1.6);
}

void VLEnhancementCalculation::setCurvePercent(double percent) { curvePercent_ = std::fmax(std::fmin(percent, 1), 0); }

LXPoint VLEnhancementCalculation::curvePointAtIndex(size_t index) const {
  if (!rgbSumHist_) return {};
  const auto level = [&](double part) { return levelBelow(*rgbSumHist_, part); };
  const double share = 1 - whiteGroundOf(*rgbSumHist_), bend = share * curvePercent_;
  const auto& luminance = lumHist_ ? *lumHist_ : *rgbSumHist_;
  const Ends ends = endsOf(level(0.001), level(0.999), levelBelow(luminance, 0.999) - levelBelow(luminance, 0.001));
  const double black = share * ends.black, white = ends.white, median = level(0.5);
  const double dark = quarterPoint(level(0.25), black, median), light = quarterPoint(level(0.75), median, white);

  const auto stretched = [&](double x) { return (x - black) / (white - black); };
  const double middle = stretched(median);
  const LXPoint points[] = {{black, 0},
                            {dark, std::lerp(stretched(dark), std::fmin(stretched(dark), middle / 2), bend)},
                            {median, middle},
                            {light, std::lerp(stretched(light), std::fmax(stretched(light), (middle + 1) / 2), bend)},
                            {white, 1}};
  return points[index % std::size(points)];
}
