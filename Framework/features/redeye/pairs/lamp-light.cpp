#include "redeye/pairs/lamp-light.h"

#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"

namespace VL::RedEye::Pairs {
namespace {

constexpr int kRadius = 10;  // of the spot, in a picture that shows the iris as well
constexpr int kEnd = kViewSize / 2;
constexpr int kEdge = 8;  // so far beyond the spot's rim its light has ended
constexpr int kWays = 24;

// The light from the middle of the spot outward.
struct Ray {
  LXPoint way;
  std::array<double, kEnd + 1> lumas;

  double darkestBeside() const { return *std::min_element(&lumas[kRadius], &lumas[kRadius + kEdge]); }
  // Where the spot ends.
  double reachOfLight(double edge) const {
    const auto end = std::find_if(lumas.begin() + kRadius / 2, lumas.end(), [&](double luma) { return luma <= edge; });
    if (end == lumas.end()) return kEnd;
    const double before = *(end - 1), after = *end;
    return double(end - lumas.begin()) - (before > edge ? (edge - after) / (before - after) : 0);
  }
  // Where what is dark around it ends.
  double reachOfDark(double edge) const {
    const auto isDark = [&](double luma) { return luma <= edge; };
    const auto rim = lumas.begin() + kRadius;
    const auto begin = std::find_if(rim, rim + kEdge, isDark);
    return double(std::find_if_not(begin == rim + kEdge ? rim : begin, lumas.end(), isDark) - lumas.begin());
  }
};
using Rays = std::array<Ray, kWays>;

Rays raysIn(const Bitmap& eye) {
  Rays rays;
  for (int i = 0; i < kWays; i++) {
    Ray& ray = rays[size_t(i)];
    ray.way = direction(2 * kPi * i / kWays);
    for (int distance = 0; distance <= kEnd; distance++) {
      const LXPoint p = kMiddle + ray.way * distance;
      ray.lumas[size_t(distance)] = lumaAt(eye, {p.x + 0.5, p.y + 0.5});
    }
  }
  return rays;
}

// As spreadOf() of all that lies within these distances from the middle: 1 for a disc, pi / 3 for a square.
double spreadWithin(const Rays& rays, double edge) {
  constexpr double kMost = 1.5 * kRadius;  // beyond that, something else is as bright
  constexpr double kStep = 2 * kPi / kWays;
  double area = 0, moment = 0;
  LXPoint center;
  for (const Ray& ray : rays) {
    const double end = ray.reachOfLight(edge), reach = end > kMost ? kRadius : end, square = reach * reach;
    area += kStep / 2 * square;
    center = center + ray.way * (kStep / 3 * square * reach);
    moment += kStep / 4 * square * square;
  }
  return (moment - dot(center, center) / area) * 2 * kPi / (area * area);
}

// How much farther it is dark below the spot than above it, in its radii.
double darkBelow(const Rays& rays, double edge, LXPoint down) {
  constexpr double kSteep = 0.7;
  double below = 0, above = 0;
  int ways = 0;
  for (const Ray& ray : rays) {
    const double steepness = dot(ray.way, down);
    if (std::abs(steepness) < kSteep) continue;
    (steepness > 0 ? below : above) += ray.reachOfDark(edge) / kRadius;
    ways++;
  }
  return 2 * (below - above) / ways;
}

}  // namespace

bool isLampLight(const Change& spot, const EyeView& view, const EyeViewer& viewer, LXPoint across) {
  constexpr double kInside = 0.6 * kRadius, kAround = 1.8 * kRadius;
  constexpr double kEdgeOfLight = 0.35;  // from its own brightness to that of the dark around it
  constexpr double kMostUneven = 1.025, kMostBelow = 0.2;
  const EyeView closer = viewer.magnified(spot, view, kRadius);
  if (!closer.pixels) return true;
  std::vector<double> inside, around, dark;
  forEachPixelInRing(closer.pixels, kMiddle, 0, kInside,
                     [&](LXPoint p, const uint8_t*) { inside.push_back(lumaAt(closer.pixels, p)); });
  forEachPixelInRing(closer.pixels, kMiddle, kAround, HUGE_VAL,
                     [&](LXPoint p, const uint8_t*) { around.push_back(lumaAt(closer.pixels, p)); });
  const Rays rays = raysIn(closer.pixels);
  for (const Ray& ray : rays) dark.push_back(ray.darkestBeside());
  const double edgeOfLight = std::lerp(percentile(inside, 0.5), percentile(dark, 0.5), kEdgeOfLight);
  const double edgeOfDark = (percentile(dark, 0.3) + percentile(around, 0.7)) / 2;
  return spreadWithin(rays, edgeOfLight) > kMostUneven ||
         darkBelow(rays, edgeOfDark, {-across.y, across.x}) > kMostBelow;
}

}  // namespace VL::RedEye::Pairs
