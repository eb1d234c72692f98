#include "redeye/pairs/region.h"

#include "redeye/bitmap/percentile.h"

namespace VL::RedEye::Pairs {
namespace {

double reachOf(const Points& points, LXPoint way) {
  double most = -HUGE_VAL;
  for (const LXPoint& p : points) most = std::max(most, dot(p, way));
  return most;
}

}  // namespace

const Ways& allWays() {
  static const Ways ways = [] {
    Ways all;
    for (int i = 0; i < kDirections; i++) all[size_t(i)] = direction(2 * kPi * i / kDirections);
    return all;
  }();
  return ways;
}

Sides sidesOf(const Points& region) {
  Sides sides{HUGE_VAL, 0};
  for (const LXPoint& way : allWays()) {
    const double width = reachOf(region, way) + reachOf(region, way * -1) + 1;
    sides.shortest = std::min(sides.shortest, width);
    sides.longest = std::max(sides.longest, width);
  }
  return sides;
}

Points outlineAround(const Points& region, double margin) {
  constexpr int kCorners = 24;
  Points outline;
  for (int i = 0; i < kCorners; i++) {
    const LXPoint way = direction(2 * kPi * i / kCorners);
    const LXPoint farthest = *std::ranges::max_element(region, {}, [&](LXPoint p) { return dot(p, way); });
    outline.push_back(farthest + way * margin);
  }
  return outline;
}

MeanColor colorOf(const Points& region, const Bitmap& eye) {
  ColorSum sum;
  for (const LXPoint& p : region) {
    const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
    sum.add(c[0], c[1], c[2]);
  }
  return sum.mean();
}

}  // namespace VL::RedEye::Pairs
