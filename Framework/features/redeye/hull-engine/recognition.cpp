/*
 * Turns each thread into a closed outline, cleans it, moves it onto the true edge, and tests its
 * roundness, size and colour, giving up at the first test that fails. The outlines that pass
 * compete for the place of the pupil by a vote of three measures. All lengths are in pixels of the
 * search images, so the distance between the eyes is scaled before sizes are compared with it. The
 * checks at the end need no threads: they judge a finished pupil by its facts, or a hull by the
 * colours around it.
 */
#include "redeye/hull-engine/recognition.h"

#include "redeye/bitmap/best-few.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/closure.h"
#include "redeye/hull-engine/shape-improvement.h"

namespace VL::RedEye::HullEngine {
namespace {

// As fractions of the distance between the eyes.
constexpr double kLeastDiameter = 0.032, kMostDiameter = 0.14;

constexpr double degrees(double d) { return d * kPi / 180; }
using Windows = std::array<WindowStats, 3>;
// Limits for windows of a half, a quarter and an eighth of the points. The first number is the
// mean deviation from a circle's turn of 180, 90 or 45 degrees, the second the count of windows
// that turn backwards.
constexpr Windows kRegular{{{degrees(36), 0}, {degrees(39), 2}, {degrees(35), 21}}};
// An outline that keeps only these looser limits must also have a pupil's colour.
constexpr Windows kMarginal{{{degrees(38), 0}, {degrees(47), 5}, {degrees(46), 25}}};

bool isWithin(const Windows& windows, const Windows& limits) {
  return std::ranges::equal(windows, limits,
                            [](WindowStats w, WindowStats l) { return w.avg <= l.avg && w.neg <= l.neg; });
}

struct HullColor {
  MeanColor color;
  double recognition = 0;  // the average of the recognition map
};

std::optional<HullColor> colorUnder(const ConvexHull& hull, const SearchImages& images) {
  // The box is clipped to the image, so a hull at the border is measured by its visible part. One
  // wholly outside has no weight and gives nothing.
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

double offRed(double hue) { return std::abs(hue - 0.333); }

// Whether hue and lightness are those that pupils of this saturation have.
bool hasPupilColor(const SpotColor& c) {
  if (c.hue == 0 || c.saturation == 1 || c.saturation < 0.28) return false;
  // At saturation 0.5 and lightness 0.5 the expected hue is about 0.352, so hues from 0.278 to
  // 0.425 pass, and the lightness must be at least 0.454.
  const double hue = 0.3945 - 0.21 * c.saturation + 0.42 * c.lightness * std::sin(c.saturation - 0.2);
  return std::abs(c.hue - hue) <= 0.0735 && c.lightness >= std::sqrt((c.saturation - 0.2) / 6) + 0.23;
}

bool hasPupilSize(double diameter, const EyeFacts& facts) {
  if (diameter >= kLeastDiameter && diameter <= kMostDiameter) return true;
  // For a clearly red spot only the upper limit counts, raised to about 0.164 of the distance
  // between the eyes.
  const bool clearlyRed = offRed(facts.hue) <= 0.15 && facts.saturation >= 0.45 && facts.luminance >= 75;
  return clearlyRed && diameter <= 1.17 * kMostDiameter;
}

struct Candidate {
  Pupil pupil;
  double recognition = 0;       // the average of the recognition map
  double shapeMetricTotal = 0;  // 0 for a circle
};

// A tie is a win for neither side. The order isn't transitive: three candidates can beat each
// other in a circle, so the outcome may depend on the order in which they are inserted.
struct WinsTwoOfThree {
  bool operator()(const Candidate& a, const Candidate& b) const {
    const int wins = (a.recognition > b.recognition) + (a.pupil.facts.saturation > b.pupil.facts.saturation) +
                     (a.shapeMetricTotal < b.shapeMetricTotal);
    return wins >= 2;
  }
};

bool isMoreSclera(const EyeFacts& a, const EyeFacts& b) {
  return a.luminance > b.luminance && offRed(a.hue) > offRed(b.hue) && a.saturation < 3 * b.saturation &&
         std::abs(a.xPosition) > std::abs(b.xPosition);
}

std::optional<Candidate> candidateOf(const Thread& thread, const SearchImages& images, LXPoint eyePoint,
                                     const RepairSettings& settings) {
  const double iod = double(settings.IOD) * settings.scale;
  const std::optional<Points> outline = closedOutline(thread, images.gradient);
  // An outline that runs anticlockwise surrounds something dark.
  if (!outline || !(clockwiseArea(*outline) > 0)) return std::nullopt;

  // The bump limit is an area, so it shrinks with the square of the scale: at half size it is
  // 0.375 square pixels.
  const Shape cleaned = cleanedShape(*outline, 1.5 * settings.scale * settings.scale);
  const std::optional<Shape> shape = cleaned.size() < 3 ? std::nullopt : improvedShape(cleaned, images);
  if (!shape) return std::nullopt;
  const Windows windows = slidingWindowAnalysis(*shape);
  // The wider limits come first because the colour, which decides about marginal shapes, is known
  // only once the hull is filled.
  if (!isWithin(windows, kMarginal)) return std::nullopt;

  ConvexHull hull = convexHullOf(outlineOf(*shape));
  const std::optional<HullColor> found = colorUnder(hull, images);
  if (!found) return std::nullopt;
  const SpotColor color(found->color);
  // The sign is kept: negative means left of the eye point. Users of the position that only want
  // the distance take its absolute value.
  const double xPosition = (meanOf(*outline).x - eyePoint.x) / iod;
  const EyeFacts facts{float(xPosition), float(color.hue), float(color.saturation), float(color.luminance)};
  if (!hasPupilSize(majorDiameter(hull) / iod, facts)) return std::nullopt;
  if (!isWithin(windows, kRegular) && !hasPupilColor(color)) return std::nullopt;
  return Candidate{{std::move(hull), facts}, found->recognition, windows[0].avg + windows[1].avg + windows[2].avg};
}

}  // namespace

std::optional<Pupil> recognizeThreads(const std::vector<Thread>& threads, const SearchImages& images, LXPoint eyePoint,
                                      const RepairSettings& settings) {
  BestFew<Candidate, 20, WinsTwoOfThree> hopper;
  for (const Thread& thread : threads)
    if (const auto candidate = candidateOf(thread, images, eyePoint, settings)) hopper.insert(*candidate);
  if (hopper.empty()) return std::nullopt;

  // Of up to three candidates, a bright piece of the white of the eye gives way to one that is redder and nearer to the
  // middle.
  if (hopper.size() <= 3)
    for (size_t i = 1; i < hopper.size(); i++)
      if (isMoreSclera(hopper[0].pupil.facts, hopper[i].pupil.facts)) return hopper[i].pupil;
  return hopper[0].pupil;
}

// A hull that lies beside the pupil, or half over it, has no step from red to other colours along its points.
// Catch-lights and lids may hide the step at some of them.
bool showsRed(const ConvexHull& hull, const Bitmap& colors, double edge) {
  constexpr double kLeastStep = 0.06, kLeastShares = 1.25;
  const double smear = edge + 1;  // a pixel more, because many photos have chroma at half the resolution
  const LXPoint center = centroidOf(hull);
  const auto rednessAt = [&](LXPoint p) {
    const uint8_t* c = colors.pixel(std::clamp(truncateToInt(p.x), 0, colors.width - 1),
                                    std::clamp(truncateToInt(p.y), 0, colors.height - 1));
    return -tintOf(c[2], c[1]);
  };
  std::vector<double> inside, outside;
  for (const LXPoint& p : hull) {
    const LXPoint arm = p - center;
    inside.push_back(rednessAt(center + arm * 0.7));
    // With an edge of 2 and a point 10 pixels from the centre, the samples lie 7 and 16 pixels
    // out. The lower bound of 1 avoids dividing by zero at the centre.
    outside.push_back(rednessAt(center + arm * (1.3 + smear / std::max(length(arm), 1.0))));
  }
  std::ranges::sort(inside);
  std::ranges::sort(outside);
  const size_t count = hull.size();
  // The hull needs at least one point, or these reads fail. The 70th percentile inside passes over
  // catch-lights, which are less red, and the median outside passes over a few odd samples.
  const double red = inside[count * 7 / 10], beside = outside[count / 2], middle = (red + beside) / 2;
  const auto above = inside.end() - std::ranges::upper_bound(inside, middle);
  const auto below = std::ranges::lower_bound(outside, middle) - outside.begin();
  // Each list can add up to one share per point. With 20 points, more than 25 of the 40 samples
  // must lie on their own side of the middle.
  return red - beside > kLeastStep && double(above + below) > kLeastShares * double(count);
}

Failure vetoOf(const EyeFacts& facts) {
  const auto between = [](double v, double low, double high) { return v > low && v < high; };
  // The white of the eye is refused only away from the eye point, whereas a reflection is refused
  // anywhere. The two hue ranges don't overlap, so the order of the tests doesn't matter.
  if (between(facts.hue, 0.384, 0.426) && between(facts.saturation, 0.118, 0.3) && facts.luminance > 100 &&
      std::abs(facts.xPosition) > 0.075)
    return Failure::ScleraRepair;
  return between(facts.hue, 0.64, 0.75) && facts.luminance > 190 ? Failure::ShineRepair : Failure::None;
}

}  // namespace VL::RedEye::HullEngine
