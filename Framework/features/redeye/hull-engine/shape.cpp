#include "redeye/hull-engine/shape.h"

namespace VL::RedEye::HullEngine {
namespace {

void measureAngle(ShapePoint& from, const ShapePoint& to) {
  const LXPoint step = to.position - from.position;
  from.angle = std::atan2(step.y, step.x);
  if (from.angle < 0) from.angle += 2 * kPi;
}

void measure(Shape& shape) {
  for (size_t i = 0; i < shape.size(); i++) measureAngle(shape[i], around(shape, i, 1));
  for (size_t i = 0; i < shape.size(); i++) shape[i].deltaAngle = wrapped(shape[i].angle - around(shape, i, -1).angle);
}

// Whether the outline turns at two neighbouring points in opposite directions by nearly the same angle, and their
// midpoint can replace both without changing the area by much.
bool isSmallBump(const Shape& shape, size_t i, double area) {
  const ShapePoint &a = shape[i], &b = around(shape, i, 1);
  if ((a.deltaAngle < 0) == (b.deltaAngle < 0)) return false;
  if (std::abs(a.deltaAngle + b.deltaAngle) >= (std::abs(a.deltaAngle) + std::abs(b.deltaAngle)) / 3) return false;
  const LXPoint between[] = {around(shape, i, -1).position, a.position, b.position, around(shape, i, 2).position,
                             (a.position + b.position) * 0.5};
  return std::abs(clockwiseArea(between)) < area;
}

void removeSmallBumps(Shape& shape, double area) {
  for (size_t i = 0; i < shape.size() && shape.size() > 3;) {
    if (!isSmallBump(shape, i, area)) {
      i++;
      continue;
    }
    const size_t next = (i + 1) % shape.size();
    shape[i].position = (shape[i].position + shape[next].position) * 0.5;
    shape.erase(shape.begin() + ptrdiff_t(next));
    if (next == 0) i--;
    for (const int k : {-1, 0}) measureAngle(around(shape, i, k), around(shape, i, k + 1));
    for (const int k : {-1, 0, 1})
      around(shape, i, k).deltaAngle = around(shape, i, k).angle - around(shape, i, k - 1).angle;
  }
  measure(shape);
}

// Whether the outline turns by more than a right angle, or sharply and unlike at the points on both sides.
bool isSpike(const Shape& shape, size_t i) {
  const double turn = shape[i].deltaAngle;
  const auto standsOut = [&](int k) { return std::abs(turn - around(shape, i, k).deltaAngle) > 1; };
  return std::abs(turn) >= kPi / 2 ||
         (std::abs(turn) > 1 && (standsOut(-1) || standsOut(-2)) && (standsOut(1) || standsOut(2)));
}

// Of five neighbouring spikes only the sharpest is removed at a time, as the others may be sharp because of it. Returns
// false if there was none.
bool removeSharpestSpikes(Shape& shape) {
  std::vector<double> sharpest(shape.size());
  for (size_t i = 0; i < shape.size(); i++)
    for (int k = -2; k <= 2; k++) sharpest[i] = std::max(sharpest[i], std::abs(around(shape, i, k).deltaAngle));

  size_t i = 0;
  for (const double turn : sharpest) {
    if (isSpike(shape, i) && std::abs(shape[i].deltaAngle) == turn)
      shape.erase(shape.begin() + ptrdiff_t(i));
    else
      i++;
  }
  measure(shape);
  return shape.size() < sharpest.size();
}

WindowStats windowStats(const Shape& shape, int halvings) {
  const double circle = 2 * kPi / (1 << halvings);
  const auto reach = ptrdiff_t(shape.size() >> halvings) / 2;
  if (reach == 0) return {circle, 0};

  WindowStats stats;
  double turn = 0;
  for (ptrdiff_t k = -reach; k <= reach; k++) turn += around(shape, 0, k).deltaAngle;
  for (size_t i = 0; i < shape.size(); i++) {
    stats.avg += std::abs(turn - circle) / double(shape.size());
    stats.neg += turn < 0;
    turn += around(shape, i, reach + 1).deltaAngle - around(shape, i, -reach).deltaAngle;
  }
  return stats;
}

}  // namespace

Shape shapeOf(const Points& outline) {
  Shape shape;
  for (const LXPoint& p : outline) shape.push_back({p});
  measure(shape);
  return shape;
}

Points outlineOf(const Shape& shape) {
  Points outline;
  for (const ShapePoint& p : shape) outline.push_back(p.position);
  return outline;
}

Shape cleanedShape(const Points& outline, double bumpArea) {
  Shape shape = shapeOf(withoutRedundantPoints(outline, 0.316));
  removeSmallBumps(shape, bumpArea);
  for (int pass = 0; pass < 3 && removeSharpestSpikes(shape);) pass++;
  return shape;
}

std::array<WindowStats, 3> slidingWindowAnalysis(const Shape& shape) {
  return {windowStats(shape, 1), windowStats(shape, 2), windowStats(shape, 3)};
}

}  // namespace VL::RedEye::HullEngine
