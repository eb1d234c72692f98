#include "redeye/hull-engine/recognition.h"

#include "redeye/bitmap/best-few.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/closure.h"
#include "redeye/hull-engine/shape-improvement.h"

namespace VL::RedEye::HullEngine {
namespace {

// As fractions of the distance between the eyes.
constexpr double kFarthestFromEyePoint = 0.08, kFarthestTwin = 0.2;
constexpr double kLeastDiameter = 0.032, kMostDiameter = 0.14;
constexpr double kLeastWhiteDiameter = 0.08;  // smaller ones are catch-lights

// At least, of clearly red ones. Wide ones hardly have more, as they stand out less from what is around each pixel.
// Skin has below 20.
constexpr double kRecognitionOfPupils = 70;

constexpr double degrees(double d) { return d * kPi / 180; }
using Windows = std::array<WindowStats, 3>;
constexpr Windows kRegular{{{degrees(36), 0}, {degrees(39), 2}, {degrees(35), 21}}};
constexpr Windows kMarginal{{{degrees(38), 0}, {degrees(47), 5}, {degrees(46), 25}}};

bool isWithin(const Windows& windows, const Windows& limits) {
  return std::ranges::equal(windows, limits,
                            [](WindowStats w, WindowStats l) { return w.avg <= l.avg && w.neg <= l.neg; });
}

struct HullColor {
  MeanColor color;
  double recognition = 0;  // the mean of that map
};

std::optional<HullColor> colorUnder(const ConvexHull& hull, const auto& images) {
  const BitmapRect box = intersectBitmapRects(pixelsAround(hull), images.colors.bounds());
  Bitmap coverage = initBitmap(box.width(), box.height());
  fillPolygon(movedBy(hull, originOf(box) * -1), coverage);

  ColorSum colors;
  double recognition = 0;
  for (int32_t y = 0; y < coverage.height; y++)
    for (int32_t x = 0; x < coverage.width; x++) {
      const double weight = coverage.at(x, y);
      const uint8_t* p = images.colors.pixel(box.mincol + x, box.minrow + y);
      colors.add(p[2], p[1], p[0], weight);
      recognition += weight * images.recognition.at(box.mincol + x, box.minrow + y);
    }
  if (colors.weight() == 0) return std::nullopt;
  return HullColor{colors.mean(), recognition / colors.weight()};
}

MeanColor colorOf(const Bitmap& eye) {
  ColorSum colors;
  for (int32_t y = 0; y < eye.height; y++)
    for (int32_t x = 0; x < eye.width; x++) {
      const uint8_t* p = eye.pixel(x, y);
      colors.add(p[2], p[1], p[0]);
    }
  return colors.mean();
}

double offRed(double hue) { return std::abs(hue - 0.333); }

// How much green it has beside its red, compared with what is around it: 1 for the same colour, in any light.
double greenness(const HullColor& spot, const MeanColor& around) {
  return spot.color.green * around.red / std::max(around.green * spot.color.red, 1.0);
}

// Light that the cornea reflects has at least as much green beside its red as skin has, whatever the light. A pupil has
// clearly less.
bool lacksGreen(const HullColor& spot, const SpotColor& c, const MeanColor& around) {
  return c.redness >= 0.25 && greenness(spot, around) <= 0.92;
}

bool mayReflect(const HullColor& spot, const SpotColor& c, const MeanColor& around) {
  const double usual = c.luminance < 100 ? 0 : c.luminance < 120 ? 0.23 : 0.35;
  return c.saturation < usual || !lacksGreen(spot, c, around);
}

// Irises are darker than the skin around them.
bool glows(const HullColor& spot, const MeanColor& around) { return spot.color.red >= 0.8 * around.red; }

// In light with hardly any green even the whites have the colour of pupils. Those that glow are still bright in it, and
// redder than the rest.
bool isTintedByLight(const HullColor& spot, const MeanColor& around) {
  return around.green < 0.5 * around.red && (!glows(spot, around) || greenness(spot, around) > 0.85);
}

// Whether it is a bright iris, as dolls and cats have, around a healthy pupil, which may be half hidden by a
// catch-light. In what is more orange than pupils that may lie anywhere.
bool hasDarkMiddle(const HullColor& spot, const SpotColor& c, const ConvexHull& hull, const Bitmap& colors) {
  const LXPoint center = centroidOf(hull);
  const double reach = (c.hue > 0.4 ? 0.45 : 0.2) * majorDiameter(hull);
  const BitmapRect box = intersectBitmapRects(pixelsAround(hull), colors.bounds());
  for (int32_t y = box.minrow; y < box.maxrow; y++)
    for (int32_t x = box.mincol; x < box.maxcol; x++)
      if (length(LXPoint{double(x), double(y)} - center) <= reach && colors.pixel(x, y)[2] < 0.6 * spot.color.red)
        return true;
  return false;
}

// Whether hue and lightness are those that pupils of this saturation have.
bool hasPupilColor(const SpotColor& c) {
  if (c.hue == 0 || c.saturation == 1 || c.saturation < 0.28) return false;
  const double hue = 0.3945 - 0.21 * c.saturation + 0.42 * c.lightness * std::sin(c.saturation - 0.2);
  return std::abs(c.hue - hue) <= 0.0735 && c.lightness >= std::sqrt((c.saturation - 0.2) / 6) + 0.23;
}

bool hasPupilSize(double diameter, const EyeFacts& facts, double greenness) {
  if (diameter >= kLeastDiameter && diameter <= kMostDiameter) return true;
  const bool clearlyRed = offRed(facts.hue) <= 0.15 && (facts.saturation >= 0.45 || greenness < 0.6);
  return clearlyRed && facts.luminance >= 75 && diameter <= 1.17 * kMostDiameter;
}

// A brown iris beside a healthy pupil can look like a red one in the dark. It lies off the eye's middle, and the more
// that does, which is told in diameters, the less green it may have.
bool mayBeIris(const Pupil& pupil, double greenness, double offset) {
  return pupil.recognition < kRecognitionOfPupils && greenness + offset / 2 > 0.95;
}

bool standOut(const Pupil& a, const Pupil& b) { return std::min(a.recognition, b.recognition) > kRecognitionOfPupils; }

bool areAlike(const Pupil& a, const Pupil& b, double diameterRatio) {
  const auto isNear = [](double ratio) { return ratio > 0.67 && ratio < 1.5; };
  return std::abs(a.facts.hue - b.facts.hue) < 0.03 && isNear(a.facts.saturation / b.facts.saturation) &&
         isNear(a.facts.luminance / b.facts.luminance) && isNear(diameterRatio);
}

struct Candidate {
  Pupil pupil;
  double shapeMetricTotal = 0;  // 0 for a circle
};

struct WinsTwoOfThree {
  bool operator()(const Candidate& a, const Candidate& b) const {
    const int wins = (a.pupil.recognition > b.pupil.recognition) +
                     (a.pupil.facts.saturation > b.pupil.facts.saturation) + (a.shapeMetricTotal < b.shapeMetricTotal);
    return wins >= 2;
  }
};

bool isMoreSclera(const EyeFacts& a, const EyeFacts& b) {
  return a.luminance > b.luminance && offRed(a.hue) > offRed(b.hue) && a.saturation < 3 * b.saturation &&
         std::abs(a.xPosition) > std::abs(b.xPosition);
}

std::optional<Candidate> candidateOf(const Thread& thread, const SearchImages& images, const MeanColor& around,
                                     const Expected& expected, const RepairSettings& settings) {
  const double iod = double(settings.IOD) * settings.scale;
  const std::optional<Points> outline = closedOutline(thread, images.gradient);
  // One that runs anticlockwise goes around something dark.
  if (!outline || !(clockwiseArea(*outline) > 0)) return std::nullopt;
  const LXPoint offset = (meanOf(*outline) - expected.eyePoint) * (1 / iod);
  if (length(offset) > (expected.twin ? kFarthestTwin : kFarthestFromEyePoint)) return std::nullopt;

  const Shape cleaned = cleanedShape(*outline, 1.5 * settings.scale * settings.scale);
  const std::optional<Shape> shape = cleaned.size() < 3 ? std::nullopt : improvedShape(cleaned, images);
  if (!shape) return std::nullopt;
  const Windows windows = slidingWindowAnalysis(*shape);
  if (!isWithin(windows, kMarginal)) return std::nullopt;

  ConvexHull hull = convexHullOf(outlineOf(*shape));
  const std::optional<HullColor> found = colorUnder(hull, images);
  if (!found) return std::nullopt;
  const SpotColor color(found->color);
  const EyeFacts facts{float(offset.x), float(color.hue), float(color.saturation), float(color.luminance)};
  const double diameter = majorDiameter(hull) / iod;
  if (!hasPupilSize(diameter, facts, greenness(*found, around))) return std::nullopt;
  Pupil pupil{std::move(hull), facts, found->recognition};
  const bool isAlike = expected.twin && areAlike(pupil, *expected.twin, diameter / expected.twinDiameter);
  if (!isAlike || !standOut(pupil, *expected.twin)) {
    if (isTintedByLight(*found, around)) return std::nullopt;
    if (length(offset) > kFarthestFromEyePoint) return std::nullopt;
    // Blur widens catch-lights, and then they are hardly brighter than skin.
    const bool mayBeBlurred = color.luminance < 1.2 * SpotColor(around).luminance;
    const double leastWhite = kLeastWhiteDiameter + (mayBeBlurred ? 1 / iod : 0);
    pupil.isDoubtful = color.isDull() || (diameter < leastWhite && mayReflect(*found, color, around));
    if (pupil.isDoubtful &&
        !(found->recognition > kRecognitionOfPupils && lacksGreen(*found, color, around) && glows(*found, around)))
      return std::nullopt;
    pupil.isDoubtful |= mayBeIris(pupil, greenness(*found, around), length(offset) / diameter);
  }
  const bool mayBeUneven = hasPupilColor(color) || (isAlike && lacksGreen(*found, color, around));
  if (!isWithin(windows, kRegular) && !mayBeUneven) return std::nullopt;
  if (hasDarkMiddle(*found, color, pupil.hull, images.colors)) return std::nullopt;
  return Candidate{std::move(pupil), windows[0].avg + windows[1].avg + windows[2].avg};
}

// Beside a pupil, or half over one, the red goes on, or has ended before. Catch-lights and lids may hide that for some
// of the hull's points.
RedEnd redEndAt(const ConvexHull& hull, const Bitmap& colors, double edge) {
  const double smear = edge + 1;  // many photos are stored with colours at half their size
  const LXPoint center = centroidOf(hull);
  const auto tintAt = [&](LXPoint p) {
    const uint8_t* c = colors.pixel(std::clamp(truncateToInt(p.x), 0, colors.width - 1),
                                    std::clamp(truncateToInt(p.y), 0, colors.height - 1));
    return std::log((c[2] + 10.0) / (c[1] + 10.0));  // the offset keeps the noise of dark pixels out
  };
  std::vector<double> inside, outside;
  for (const LXPoint& p : hull) {
    const LXPoint arm = p - center;
    inside.push_back(tintAt(center + arm * 0.7));
    outside.push_back(tintAt(center + arm * (1.3 + smear / std::max(length(arm), 1.0))));
  }
  std::ranges::sort(inside);
  std::ranges::sort(outside);
  const size_t count = hull.size();
  const double red = inside[count * 7 / 10], beside = outside[count / 2], middle = (red + beside) / 2;
  const auto above = inside.end() - std::ranges::upper_bound(inside, middle);
  const auto below = std::ranges::lower_bound(outside, middle) - outside.begin();
  return {red - beside, double(above + below) / double(count)};
}

}  // namespace

bool areTwins(const Pupil& a, const Pupil& b, double diameterRatio) {
  return standOut(a, b) && areAlike(a, b, diameterRatio);
}

std::optional<Pupil> recognizeThreads(const std::vector<Thread>& threads, const SearchImages& images,
                                      const Expected& expected, const RepairSettings& settings) {
  const MeanColor around = colorOf(images.colors);
  BestFew<Candidate, 20, WinsTwoOfThree> certain, doubtful;
  for (const Thread& thread : threads)
    if (const auto candidate = candidateOf(thread, images, around, expected, settings))
      (candidate->pupil.isDoubtful ? doubtful : certain).insert(*candidate);
  const auto& hopper = certain.empty() ? doubtful : certain;
  if (hopper.empty()) return std::nullopt;

  // Among few, a bright piece of the white gives way to something redder and nearer to the middle.
  if (hopper.size() <= 3)
    for (size_t i = 1; i < hopper.size(); i++)
      if (isMoreSclera(hopper[0].pupil.facts, hopper[i].pupil.facts)) return hopper[i].pupil;
  return hopper[0].pupil;
}

PupilSigns pupilSignsUnder(const ConvexHull& hull, const RepairImages& images, const EyeFacts& pupil, double edge) {
  constexpr double kStandsOut = 60;
  constexpr double kWhite = 150;  // no red pupil is as bright
  const auto found = colorUnder(hull, images);
  PupilSigns signs;
  signs.isLikeIt =
      found && (found->recognition > kStandsOut || std::abs(SpotColor(found->color).hue - pupil.hue) < 0.03);
  if (pupil.luminance <= kWhite) signs.end = redEndAt(hull, images.colors, edge);
  return signs;
}

bool showPupils(std::span<const PupilSigns> pupils) {
  constexpr RedEnd kLeastOfOne{0.14, 1.5}, kLeastOfTwo{0.1, 1.4}, kLeastOfEither{0, 1};
  const auto exceeds = [](const RedEnd& end, const RedEnd& least) {
    return end.step > least.step && end.shares > least.shares;
  };
  RedEnd sum;
  int red = 0;
  for (const PupilSigns& pupil : pupils) {
    if (!pupil.isLikeIt || (pupil.end && !exceeds(*pupil.end, kLeastOfEither))) return false;
    if (!pupil.end) continue;
    sum = {sum.step + pupil.end->step, sum.shares + pupil.end->shares};
    red++;
  }
  return red == 0 || exceeds({sum.step / red, sum.shares / red}, red == 1 ? kLeastOfOne : kLeastOfTwo);
}

Failure vetoOf(const EyeFacts& facts) {
  const auto between = [](double v, double low, double high) { return v > low && v < high; };
  if (between(facts.hue, 0.384, 0.426) && between(facts.saturation, 0.118, 0.3) && facts.luminance > 100 &&
      std::abs(facts.xPosition) > 0.06)
    return Failure::ScleraRepair;
  return between(facts.hue, 0.64, 0.75) && facts.luminance > 190 ? Failure::ShineRepair : Failure::None;
}

}  // namespace VL::RedEye::HullEngine
