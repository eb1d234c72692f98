/*
 * Searches a plane for the disc with the clearest edge, by trying each radius at each pixel and
 * comparing samples inside and outside along 16 directions.
 */
#include "redeye/pairs/disc.h"

#include "redeye/bitmap/lookup.h"

namespace VL::RedEye::Pairs {
namespace {

Disc discAt(const Bitmap& plane, Tone tone, LXPoint center, double radius) {
  constexpr int kDirections = 16, kCovered = 4;  // so many may show a lid or a catch-light
  constexpr double kLeast = 20;                  // below it there is only noise
  Disc disc{center, radius};
  std::array<double, kDirections> steps;
  for (int i = 0; i < kDirections; i++) {
    const LXPoint way = direction(2 * kPi * i / kDirections);
    const auto at = [&](double distance) {
      const LXPoint p = center + way * distance;
      return double(bilinearLookup(plane, float(p.x), float(p.y)));
    };
    // For a radius of 5, the outer sample lies at 6.7, a little beyond a soft edge.
    const double inside = (at(0.45 * radius) + at(0.85 * radius)) / 2, outside = at(1.2 * radius + 0.7);
    disc.inside += inside / kDirections;
    disc.outside += outside / kDirections;
    steps[size_t(i)] = tone == Tone::Bright ? inside - outside : outside - inside;
  }
  // Puts the fifth smallest step at this index, so the four weakest directions can't spoil a disc.
  // If all steps go from 120 inside to 60 outside, a bright disc has a contrast of 60 / 120 = 0.5.
  std::ranges::nth_element(steps, steps.begin() + kCovered);
  disc.contrast = steps[kCovered] / std::max(tone == Tone::Bright ? disc.inside : disc.outside, kLeast);
  return disc;
}

}  // namespace

Disc clearestDisc(const Bitmap& plane, Tone tone, std::span<const double> radii,
                  const std::function<bool(LXPoint, double)>& isMeant) {
  Disc best;
  for (int32_t y = 0; y < plane.height; y++)
    for (int32_t x = 0; x < plane.width; x++)
      for (const double radius : radii) {
        const LXPoint center{double(x), double(y)};
        if (!isMeant(center, radius)) continue;
        const Disc disc = discAt(plane, tone, center, radius);
        // The best starts with a contrast of 0, so without a positive one the result has a radius
        // of 0. The first of equals wins.
        if (disc.contrast > best.contrast) best = disc;
      }
  return best;
}

}  // namespace VL::RedEye::Pairs
