#include "redeye/pairs/white-pupils.h"

#include <numeric>

#include "redeye/bitmap/lookup.h"
#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {
namespace {

// Without the dark rest of a pupil, which a repair may change as well.
Points brightPartOf(const Change& change, const Bitmap& eye) {
  constexpr double kBright = 0.65;
  const auto luma = [&](LXPoint p) { return lumaAt(eye, p); };
  const double least = kBright * luma(*std::ranges::max_element(change.pixels, {}, luma));
  Points bright;
  std::ranges::copy_if(change.pixels, std::back_inserter(bright), [&](LXPoint p) { return luma(p) > least; });
  return bright;
}

// By how much the brightest point outshines nearly all of the disc.
double catchLightIn(const Points& disc, const Bitmap& eye) {
  constexpr double kInside = 0.6, kNearlyAll = 0.8;
  std::vector<double> lumas;
  forEachPixelInRing(eye, HullEngine::meanOf(disc), 0, kInside * std::sqrt(double(disc.size()) / kPi),
                     [&](LXPoint p, const uint8_t*) { lumas.push_back(lumaAt(eye, p)); });
  return std::ranges::max(lumas) - percentile(lumas, kNearlyAll);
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
double distanceFromIrises(const Eyes& eyes, const std::array<LXPoint, 2>& discs, LXPoint across) {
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
            clearness += stepAtRim(lumas[side], discs[side] + LXPoint{x, y}, radius, across) - kNearer * distance;
        if (clearness > clearest) clearest = clearness, found = distance;
      }
  return found;
}

}  // namespace

bool isWhiteDisc(const Change& change, const Bitmap& eye) {
  constexpr double kLeastArea = 30, kLeastBrightness = 200, kMostUneven = 1.06;
  if (!change) return false;
  const Points bright = brightPartOf(change, eye);
  const auto isWhite = [&](LXPoint p) { return lumaAt(eye, p) >= kLeastBrightness; };
  return double(bright.size()) >= kLeastArea && std::ranges::any_of(bright, isWhite) && spreadOf(bright) < kMostUneven;
}

bool mayBeWhitePupils(const Eyes& eyes, const std::array<Change, 2>& changes, LXPoint across) {
  constexpr double kMiddle = 1.3;
  std::array<LXPoint, 2> discs;
  for (const size_t side : {0, 1}) {
    const Bitmap& eye = *eyes[side];
    if (!eye) continue;
    if (!isWhiteDisc(changes[side], eye)) return false;
    discs[side] = HullEngine::meanOf(brightPartOf(changes[side], eye));
  }
  return distanceFromIrises(eyes, discs, across) < kMiddle;
}

bool areWhitePupils(const Eyes& eyes, const std::array<Change, 2>& changes, LXPoint across) {
  constexpr double kBrighter = 11;
  if (!mayBeWhitePupils(eyes, changes, across)) return false;
  double catchLights = 0;
  int seen = 0;
  for (const size_t side : {0, 1})
    if (*eyes[side]) catchLights += catchLightIn(brightPartOf(changes[side], *eyes[side]), *eyes[side]), seen++;
  return catchLights > kBrighter * seen;
}

}  // namespace VL::RedEye::Pairs
