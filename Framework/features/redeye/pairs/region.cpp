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

double spreadOf(const Points& pixels) {
  const LXPoint center = HullEngine::meanOf(pixels);
  double moment = 0;
  for (const LXPoint& p : pixels) moment += dot(p - center, p - center);
  const double area = double(pixels.size());
  return moment / (area * area / (2 * kPi));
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

bool growsToOneSide(const Points& pupil, const Points& whole) {
  constexpr double kMargin = 1;
  const auto growth = [&](LXPoint way) { return reachOf(whole, way) - reachOf(pupil, way); };
  return std::ranges::none_of(allWays(),
                              [&](LXPoint way) { return growth(way) > kMargin && growth(way * -1) > kMargin; });
}

MeanColor colorOf(const Points& region, const Bitmap& eye) {
  ColorSum sum;
  for (const LXPoint& p : region) {
    const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
    sum.add(c[0], c[1], c[2]);
  }
  return sum.mean();
}

double lumaAt(const Bitmap& eye, LXPoint p) {
  const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
  return lumaOf(c[0], c[1], c[2]);
}

double rednessAt(const Bitmap& eye, LXPoint p) {
  const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
  return c[0] - std::max(c[1], c[2]);
}

double usualRednessOf(const Points& pupil, const Bitmap& eye) {
  std::vector<double> reds;
  for (const LXPoint& p : pupil) reds.push_back(rednessAt(eye, p));
  return percentile(reds, 0.5);
}

Points besideOf(const Points& region, const Bitmap& eye) {
  constexpr double kSoftEdge = 1.5, kBeside = 2.5;
  Points beside;
  forEachPixel(eye, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    double distance = HUGE_VAL;
    for (const LXPoint& q : region) distance = std::min(distance, length(p - q));
    if (distance > kSoftEdge && distance <= kBeside) beside.push_back(p);
  });
  return beside;
}

double redBeside(const Points& region, const Bitmap& eye) {
  constexpr double kAsRed = 0.7;
  const auto lightAt = [&](LXPoint p) { return eye.pixel(int32_t(p.x), int32_t(p.y))[0]; };
  std::vector<uint8_t> lights;
  for (const LXPoint& p : region) lights.push_back(lightAt(p));
  const double usual = usualRednessOf(region, eye), light = percentile(lights, 0.5);
  const double least = kAsRed * usual, leastLight = kAsRed * light, leastShare = kAsRed * usual / std::max(light, 1.0);
  const Points beside = besideOf(region, eye);
  const auto red = std::ranges::count_if(beside, [&](LXPoint p) {
    const double redness = rednessAt(eye, p);
    return redness >= least && lightAt(p) >= leastLight && redness >= leastShare * lightAt(p);
  });
  return double(red) / double(std::max(beside.size(), size_t(1)));
}

}  // namespace VL::RedEye::Pairs
