#include "redeye/hull-engine/hull.h"

namespace VL::RedEye::HullEngine {

ConvexHull convexHullOf(const Points& outline) {
  ConvexHull hull;
  // Removes a point if the hull is concave there: the first for 0, the last for 1, the one before it for 2.
  const auto trim = [&](size_t fromEnd) {
    if (hull.size() < 3) return false;
    const size_t i = (hull.size() - fromEnd) % hull.size();
    if (cross(hull[i] - around(hull, i, -1), around(hull, i, 1) - hull[i]) >= 0) return false;
    hull.erase(hull.begin() + ptrdiff_t(i));
    return true;
  };
  for (const LXPoint& p : outline) {
    hull.push_back(p);
    while (trim(2)) continue;
  }
  while (trim(1) || trim(0)) continue;
  return hull;
}

void windClockwise(ConvexHull& hull) {
  if (clockwiseArea(hull) < 0) std::ranges::reverse(hull);
}

double majorDiameter(const ConvexHull& hull) {
  double diameter = 0;
  for (const LXPoint& p : hull) diameter = std::max(diameter, farthestFrom(p, hull));
  return diameter;
}

LXPoint centroidOf(const ConvexHull& hull) {
  const LXPoint mean = meanOf(hull);
  LXPoint moment;
  double total = 0;
  for (size_t i = 0; i < hull.size(); i++) {
    const LXPoint a = hull[i] - mean, b = around(hull, i, 1) - mean;
    const double weight = std::abs(cross(a, b));
    moment = moment + (a + b) * (weight / 3);
    total += weight;
  }
  return mean + moment * (1 / total);
}

ConvexHull widenedHull(const ConvexHull& hull, double by) {
  ConvexHull widened;
  for (size_t i = 0; i < hull.size(); i++) {
    const LXPoint in = lineThrough(around(hull, i, -1), hull[i]).normal,
                  out = lineThrough(hull[i], around(hull, i, 1)).normal;
    // Where the outline turns back by half a turn, the moved edges are parallel and never meet: this limits the offset.
    widened.push_back(hull[i] - (in + out) * (by / std::max(1 + dot(in, out), 0.01)));
  }
  return widened;
}

BitmapRect pixelsAround(const ConvexHull& hull) {
  const LXRect r = LXRectIntegral(LXRectOffset(boundsOf(hull), 0.5, 0.5));
  return makeBitmapRect(roundToInt(r.x), roundToInt(r.y), roundToInt(r.x + r.width), roundToInt(r.y + r.height));
}

}  // namespace VL::RedEye::HullEngine
