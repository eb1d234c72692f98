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

// The highest black point of a curve that doesn't take a level below another one.
double blackThatKeeps(double level, double least, double white) {
  return std::fmax((level - least * white) / (1 - least), 0);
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
// faces would only grow. So would the touch of cream on a white wall and of blue on a gray sky, with the contrast: a
// pale colour that is everywhere loses beforehand what the curve adds.
std::optional<double> VLEnhancementCalculation::vibrance() const {
  if (!satHist_) return std::nullopt;
  size_t level = 255;
  for (double above = 0; level > 1; level--)
    if ((above += satHist_->values[level]) >= 0.02) break;
  const double room = double(256 - level) / 255;
  double cast = 0;
  if (faceColor_) bestWarmth(*faceColor_, &cast);
  const double more = toned_ ? 0
                             : 3.2 * std::fmax(1 - cast * faceBalanceStrength().value_or(0), 0) * std::pow(room, 3) *
                                   std::pow(1 - room, 1.6);

  constexpr double kGrayThatFollows = 0.8;  // how much VLVibrance moves what is nearly gray
  const LXPoint rise = curvePointAtIndex(3) - curvePointAtIndex(1);
  const double less = rise.y > rise.x ? std::fmax((rise.x / rise.y - 1) / kGrayThatFollows, -1) : 0;
  const double paleness = std::clamp((room - 0.5) / 0.25, 0.0, 1.0);
  return std::lerp(more, less, evenness_ * paleness);
}

void VLEnhancementCalculation::setCurvePercent(double percent) { curvePercent_ = std::fmax(std::fmin(percent, 1), 0); }

// Cutting alone would leave very flat and dark pictures nearly so, and go on each time they are enhanced. So no more
// than some of the result stays unused, as far as the contrast may grow: not where the brightness hardly varies, since
// that is rather a wall or the sky, whose noise and cast would show.
VLEnhancementCalculation::Range VLEnhancementCalculation::tonalRange() const {
  if (!rgbSumHist_) return {};
  constexpr double kUnusedDark = 0.1, kUnusedLight = 0.22, kUnused = kUnusedDark + kUnusedLight;
  constexpr double kWall = 0.08, kPicture = 0.2, kMostGain = 4;
  const auto& luminance = lumHist_ ? *lumHist_ : *rgbSumHist_;
  const double contrast = levelBelow(luminance, 0.999) - levelBelow(luminance, 0.001);
  const double darkest = levelBelow(*rgbSumHist_, 0.001), lightest = levelBelow(*rgbSumHist_, 0.999);
  const double range = lightest - darkest;
  const double gain = std::lerp(1, kMostGain, std::clamp((contrast - kWall) / (kPicture - kWall), 0.0, 1.0));
  const double span = std::fmax(range / (1 - kUnused), 1 / gain);
  const double black = darkest - (span - range) * kUnusedDark / kUnused;
  return {(1 - whiteGroundOf(*rgbSumHist_)) * std::fmax(cutOf(darkest), black),
          std::fmin(1 - cutOf(1 - lightest) / 2, black + span)};
}

// Against the light people are dark, and the glare in the lens makes them pale: black at its level would turn them into
// silhouettes. Where no face tells, they are the dark tenth of a picture whose middle is much lighter.
double VLEnhancementCalculation::highestBlack(double white) const {
  constexpr double kLifted = 0.8, kDark = 0.1, kLeastStep = 2.5;  // shadow() lifts dark faces by more
  if (faceLight_) return blackThatKeeps(*faceLight_, std::fmin(kLifted * *faceLight_, kLeastFaceLight), white);
  const double tenth = levelBelow(*rgbSumHist_, 0.1), step = levelBelow(*rgbSumHist_, 0.5) / std::fmax(tenth, 0.01);
  return std::lerp(1, blackThatKeeps(tenth, std::fmin(tenth, kDark), white), std::clamp(step - kLeastStep, 0.0, 1.0));
}

LXPoint VLEnhancementCalculation::curvePointAtIndex(size_t index) const {
  if (!rgbSumHist_) return {};
  const auto level = [&](double part) { return levelBelow(*rgbSumHist_, part); };
  const Range range = tonalRange();
  const double white = range.white, black = std::fmin(range.black, highestBlack(white)), median = level(0.5);
  const double bend = (1 - whiteGroundOf(*rgbSumHist_)) * curvePercent_;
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
