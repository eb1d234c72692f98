#include "redeye/pairs/white-pupils.h"

#include <numeric>

#include "redeye/bitmap/lookup.h"
#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {
namespace {

std::vector<double> lumasIn(const Bitmap& eye, LXPoint center, double from, double to) {
  std::vector<double> lumas;
  forEachPixelInRing(eye, center, from, to, [&](LXPoint p, const uint8_t*) { lumas.push_back(lumaAt(eye, p)); });
  return lumas;
}

// By how much the brightest point outshines nearly all of the disc.
double catchLightIn(const Change& disc, const Bitmap& eye) {
  constexpr double kInside = 0.6, kNearlyAll = 0.8;
  std::vector<double> lumas = lumasIn(eye, disc.center, 0, kInside * disc.radius);
  return std::ranges::max(lumas) - percentile(lumas, kNearlyAll);
}

// A flash's catch-light is a point. A lamp that is brighter in its middle fades toward its edge, and lies in a black
// pupil.
bool mayBeFadingLamp(const Change& disc, const Bitmap& eye) {
  constexpr double kBeside = 1.5, kAround = 2.5, kSharper = 2;
  constexpr double kIris = 6, kDarkest = 0.05, kBlack = 75;
  const auto lumaIn = [&](LXPoint center, double from, double to, double part) {
    std::vector<double> lumas = lumasIn(eye, center, from, to);
    return percentile(lumas, part);
  };
  const LXPoint brightest = *std::ranges::max_element(disc.pixels, {}, [&](LXPoint p) { return lumaAt(eye, p); });
  const double beside = lumaIn(brightest, 0, kBeside, 0.5), around = lumaIn(brightest, kBeside, kAround, 0.5);
  const bool isPoint = lumaAt(eye, brightest) - beside > kSharper * (beside - around);
  return !isPoint && lumaIn(disc.center, 0, kIris, kDarkest) < kBlack;
}

Bitmap lumasOf(const Bitmap& eye) {
  Bitmap plane = initBitmap(eye.width, eye.height);
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    plane.at(x, y) = clampToByte(roundToInt(lumaAt(eye, {double(x), double(y)})));
  });
  return plane;
}

// How much lighter it gets at the rim of an iris, where no lid covers that: at its sides, and a little below.
double stepAtRim(const Bitmap& lumas, LXPoint center, double radius, LXPoint across) {
  constexpr double kEdge = 1.2;
  constexpr double kTurns[] = {-0.44, -0.21, 0, 0.21, 0.44, 0.66};  // from the way across, downward
  constexpr size_t kCovered = 2;                                    // by lashes or reflections
  const auto at = [&](LXPoint p) { return bilinearLookup(lumas, float(p.x), float(p.y)); };
  std::array<double, 2 * std::size(kTurns)> steps;
  size_t count = 0;
  for (const double turn : kTurns)
    for (const double side : {-1, 1}) {
      const LXPoint way = across * (side * std::cos(turn)) + LXPoint{-across.y, across.x} * std::sin(turn);
      steps[count++] = at(center + way * (radius + kEdge)) - at(center + way * (radius - kEdge));
    }
  std::ranges::sort(steps);
  return std::accumulate(steps.begin() + kCovered, steps.end(), 0.0) / double(count - kCovered);
}

// How far the discs lie from the middles of the irises, the same way in both eyes: each alone might be misled.
double distanceFromIrises(const Eyes& eyes, const std::array<Change, 2>& discs, LXPoint across) {
  constexpr double kReach = 5, kStep = 0.5, kLeastRadius = 6, kMostRadius = 9.5;
  constexpr double kNearer = 0.8;  // a step so much clearer counts as much as a pixel
  const std::array<Bitmap, 2> lumas{lumasOf(*eyes[0]), lumasOf(*eyes[1])};
  double clearest = -HUGE_VAL, found = 0;
  for (double y = -kReach; y <= kReach; y += kStep)
    for (double x = -kReach; x <= kReach; x += kStep)
      for (double radius = kLeastRadius; radius <= kMostRadius; radius += kStep) {
        const double distance = std::hypot(x, y);
        double clearness = 0;
        for (const size_t side : {0, 1})
          if (lumas[side])
            clearness +=
                stepAtRim(lumas[side], discs[side].center + LXPoint{x, y}, radius, across) - kNearer * distance;
        if (clearness > clearest) clearest = clearness, found = distance;
      }
  return found;
}

}  // namespace

bool isWhiteDisc(const Change& change, const Bitmap& eye) {
  constexpr double kLeastArea = 30, kLeastBrightness = 200, kMostUneven = 1.06;
  if (!change) return false;
  const auto luma = [&](LXPoint p) { return lumaAt(eye, p); };
  const double brightest = luma(*std::ranges::max_element(change.pixels, {}, luma));
  Points bright;
  std::ranges::copy_if(change.pixels, std::back_inserter(bright),
                       [&](LXPoint p) { return luma(p) > 0.65 * brightest; });
  if (double(bright.size()) < kLeastArea || brightest < kLeastBrightness) return false;
  return spreadOf(bright) < kMostUneven;
}

bool mayBeWhitePupils(const Eyes& eyes, const std::array<Change, 2>& changes, LXPoint across) {
  constexpr double kMiddle = 1.3;
  for (const size_t side : {0, 1})
    if (*eyes[side] && !isWhiteDisc(changes[side], *eyes[side])) return false;
  return distanceFromIrises(eyes, changes, across) < kMiddle;
}

bool areWhitePupils(const Eyes& eyes, const std::array<Change, 2>& changes, LXPoint across) {
  constexpr double kBrighter = 11;
  if (!mayBeWhitePupils(eyes, changes, across)) return false;
  double catchLights = 0;
  int seen = 0;
  for (const size_t side : {0, 1}) {
    if (!*eyes[side]) continue;
    if (mayBeFadingLamp(changes[side], *eyes[side])) return false;
    catchLights += catchLightIn(changes[side], *eyes[side]), seen++;
  }
  return catchLights > kBrighter * seen;
}

}  // namespace VL::RedEye::Pairs
