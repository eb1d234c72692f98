#include "redeye/hull-engine/recognition.h"

#include "redeye/bitmap/best-few.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/hull-engine/closure.h"
#include "redeye/hull-engine/face-statistics.h"
#include "redeye/hull-engine/shape-improvement.h"

namespace VL::RedEye::HullEngine {
namespace {

// As fractions of the distance between the eyes.
constexpr double kFarthestFromEyePoint = 0.08;
constexpr double kLeastDiameter = 0.032, kMostDiameter = 0.14;
constexpr double kLeastWhiteDiameter = 0.08;  // smaller ones are catch-lights

constexpr double degrees(double d) { return d * kPi / 180; }
using Windows = std::array<WindowStats, 3>;
constexpr Windows kRegular{{{degrees(36), 0}, {degrees(39), 2}, {degrees(35), 21}}};
constexpr Windows kMarginal{{{degrees(38), 0}, {degrees(47), 5}, {degrees(46), 25}}};

bool isWithin(const Windows& windows, const Windows& limits) {
  return std::ranges::equal(windows, limits,
                            [](WindowStats w, WindowStats l) { return w.avg <= l.avg && w.neg <= l.neg; });
}

struct MeanColor {
  double red = 0, green = 0, blue = 0, recognition = 0;
};

// Of a rectangle of the images, with a weight for each of its pixels.
std::optional<MeanColor> meanColor(const SearchImages& images, const BitmapRect& box, auto&& weightAt) {
  MeanColor sum;
  double total = 0;
  for (int32_t y = 0; y < box.height(); y++)
    for (int32_t x = 0; x < box.width(); x++) {
      const double weight = weightAt(x, y);
      const uint8_t* p = images.colors.pixel(box.mincol + x, box.minrow + y);
      sum.blue += weight * p[0];
      sum.green += weight * p[1];
      sum.red += weight * p[2];
      sum.recognition += weight * images.recognition.at(box.mincol + x, box.minrow + y);
      total += weight;
    }
  if (total == 0) return std::nullopt;
  return MeanColor{sum.red / total, sum.green / total, sum.blue / total, sum.recognition / total};
}

std::optional<MeanColor> colorUnder(const ConvexHull& hull, const SearchImages& images) {
  const BitmapRect box = intersectBitmapRects(pixelsAround(hull), images.colors.bounds());
  Bitmap coverage = initBitmap(box.width(), box.height());
  fillPolygon(movedBy(hull, originOf(box) * -1), coverage);
  return meanColor(images, box, [&](int32_t x, int32_t y) { return coverage.at(x, y); });
}

// By how much red exceeds the other two, as a share of it.
double rednessOf(const MeanColor& c) { return (c.red - std::max(c.green, c.blue)) / std::max(c.red, 1.0); }

struct HSV {
  double hue, saturation, lightness;  // all from 0 to 1
};

// This is not the usual saturation, but the one to which all thresholds here were fitted.
HSV RGBtoHSV(double r, double g, double b) {
  const auto [low, high] = std::minmax({r, g, b});
  const double chroma = high - low, sum = high + low;
  if (chroma == 0) return {0, 0, low / 255};
  const double sixths = r == high ? (g - b) / chroma + 2 : g == high ? (b - r) / chroma + 4 : (r - g) / chroma;
  return {sixths / 6 - std::floor(sixths / 6), std::min(chroma / (sum <= 1 ? sum : 510 - sum), 1.0), sum / 510};
}

double offRed(double hue) { return std::abs(hue - 0.333); }

constexpr double kRichSaturation = 0.48;  // which neither irises nor catch-lights reach

// An iris, a lid or the white in the shade: what neither shines nor is red is no pupil.
bool isDull(const EyeFacts& facts) {
  if (facts.saturation < 0.12) return facts.luminance < 170;
  return facts.saturation < kRichSaturation && facts.luminance < 130 && (facts.hue < 0.25 || facts.hue > 0.383);
}

// Whether it may be light that the cornea reflects. Where that is warm, and skin as red as a faint pupil, it is no
// redder than the skin.
bool mayReflect(const EyeFacts& facts, double redness, double rednessAround) {
  const double usual = facts.luminance < 100 ? 0 : facts.luminance < 120 ? 0.23 : 0.35;
  if (redness < 0.25 || facts.saturation < usual) return true;
  return facts.luminance >= 120 && facts.saturation < kRichSaturation && redness < rednessAround + 0.05;
}

// Whether hue and lightness are those that pupils of this saturation have.
bool hasPupilColor(const HSV& c) {
  if (c.hue == 0 || c.saturation == 1 || c.saturation < 0.28) return false;
  const double hue = 0.3945 - 0.21 * c.saturation + 0.42 * c.lightness * std::sin(c.saturation - 0.2);
  return std::abs(c.hue - hue) <= 0.0735 && c.lightness >= std::sqrt((c.saturation - 0.2) / 6) + 0.23;
}

bool hasPupilSize(double diameter, const EyeFacts& facts) {
  if (diameter >= kLeastDiameter && diameter <= kMostDiameter) return true;
  const bool clearlyRed = offRed(facts.hue) <= 0.15 && facts.saturation >= 0.45 && facts.luminance >= 75;
  return clearlyRed && diameter <= 1.17 * kMostDiameter;
}

struct Candidate {
  Pupil pupil;
  double recChannel = 0;        // the mean of the recognition map
  double shapeMetricTotal = 0;  // 0 for a circle
};

struct WinsTwoOfThree {
  bool operator()(const Candidate& a, const Candidate& b) const {
    const int wins = (a.recChannel > b.recChannel) + (a.pupil.facts.saturation > b.pupil.facts.saturation) +
                     (a.shapeMetricTotal < b.shapeMetricTotal);
    return wins >= 2;
  }
};

bool isMoreSclera(const EyeFacts& a, const EyeFacts& b) {
  return a.luminance > b.luminance && offRed(a.hue) > offRed(b.hue) && a.saturation < 3 * b.saturation &&
         std::abs(a.xPosition) > std::abs(b.xPosition);
}

std::optional<Candidate> candidateOf(const Thread& thread, const SearchImages& images, double rednessAround,
                                     LXPoint eyePoint, const RepairSettings& settings) {
  const double iod = double(settings.IOD) * settings.scale;
  const std::optional<Points> outline = closedOutline(thread, images.gradient);
  // One that runs anticlockwise goes around something dark.
  if (!outline || !(clockwiseArea(*outline) > 0)) return std::nullopt;
  const LXPoint offset = (meanOf(*outline) - eyePoint) * (1 / iod);
  if (length(offset) > kFarthestFromEyePoint) return std::nullopt;

  const Shape cleaned = cleanedShape(*outline, 1.5 * settings.scale * settings.scale);
  const std::optional<Shape> shape = cleaned.size() < 3 ? std::nullopt : improvedShape(cleaned, images);
  if (!shape) return std::nullopt;
  const Windows windows = slidingWindowAnalysis(*shape);
  if (!isWithin(windows, kMarginal)) return std::nullopt;

  ConvexHull hull = convexHullOf(outlineOf(*shape));
  const std::optional<MeanColor> color = colorUnder(hull, images);
  if (!color) return std::nullopt;
  const HSV hsv = RGBtoHSV(color->red, color->green, color->blue);
  const EyeFacts facts{float(offset.x), float(hsv.hue), float(hsv.saturation),
                       float(lumaOf(color->red, color->green, color->blue))};
  const double diameter = majorDiameter(hull) / iod;
  if (!hasPupilSize(diameter, facts) || isDull(facts)) return std::nullopt;
  if (diameter < kLeastWhiteDiameter && mayReflect(facts, rednessOf(*color), rednessAround)) return std::nullopt;
  if (!isWithin(windows, kRegular) && !hasPupilColor(hsv)) return std::nullopt;
  return Candidate{{std::move(hull), facts}, color->recognition, windows[0].avg + windows[1].avg + windows[2].avg};
}

}  // namespace

std::optional<Pupil> recognizeThreads(const std::vector<Thread>& threads, const SearchImages& images, LXPoint eyePoint,
                                      const RepairSettings& settings) {
  const double rednessAround =
      rednessOf(meanColor(images, images.colors.bounds(), [](int32_t, int32_t) { return 1; }).value_or(MeanColor{}));
  BestFew<Candidate, 20, WinsTwoOfThree> hopper;
  for (const Thread& thread : threads)
    if (const auto candidate = candidateOf(thread, images, rednessAround, eyePoint, settings))
      hopper.insert(*candidate);
  if (hopper.empty()) return std::nullopt;

  // Among few, a bright piece of the white gives way to something redder and nearer to the middle.
  if (hopper.size() <= 3)
    for (size_t i = 1; i < hopper.size(); i++)
      if (isMoreSclera(hopper[0].pupil.facts, hopper[i].pupil.facts)) return hopper[i].pupil;
  return hopper[0].pupil;
}

Failure vetoOf(const EyeFacts& facts) {
  const auto between = [](double v, double low, double high) { return v > low && v < high; };
  if (between(facts.hue, 0.384, 0.426) && between(facts.saturation, 0.118, 0.3) && facts.luminance > 100 &&
      std::abs(facts.xPosition) > 0.075)
    return Failure::ScleraRepair;
  return between(facts.hue, 0.64, 0.75) && facts.luminance > 190 ? Failure::ShineRepair : Failure::None;
}

}  // namespace VL::RedEye::HullEngine
