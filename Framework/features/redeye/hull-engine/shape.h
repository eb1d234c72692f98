// Closed outlines with the angle by which they turn at each point: how noise is removed, and how round they are.
#pragma once
#include <array>

#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

struct ShapePoint {
  LXPoint position;
  double angle = 0;       // the direction to the next point, from 0 to 2π
  double deltaAngle = 0;  // the turn at this point, from -π to π; positive is clockwise
};
using Shape = std::vector<ShapePoint>;

Shape shapeOf(const Points& outline);
Points outlineOf(const Shape&);

// Wraps the difference of two angles to -π to π.
inline double wrapped(double turn) { return turn < -kPi ? turn + 2 * kPi : turn >= kPi ? turn - 2 * kPi : turn; }

// Removes points that nearly coincide, bumps smaller than `bumpArea`, and spikes. No points may be left.
Shape cleanedShape(const Points& outline, double bumpArea);

// The turns of the outline within a window that slides around it.
struct WindowStats {
  double avg = 0;  // how much their average differs from that of a circle
  int neg = 0;     // the number of points at which the outline turns backward
};
// Uses windows of a half, a quarter and an eighth of the outline. The shape must have points.
std::array<WindowStats, 3> slidingWindowAnalysis(const Shape&);

}  // namespace VL::RedEye::HullEngine
