// Closed outlines with their turns: how they are rid of noise, and how round they are.
#pragma once
#include <array>

#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

struct ShapePoint {
  LXPoint position;
  double angle = 0;       // of the way to the next point, from 0 to 2π
  double deltaAngle = 0;  // the turn at this point, from -π to π; positive is clockwise
};
using Shape = std::vector<ShapePoint>;

Shape shapeOf(const Points& outline);
Points outlineOf(const Shape&);

// Moved by a whole turn, when it lies outside -π to π.
inline double wrapped(double turn) { return turn < -kPi ? turn + 2 * kPi : turn >= kPi ? turn - 2 * kPi : turn; }

// Without points that nearly coincide, bumps of less than that area, and spikes. It may be left with no points at all.
Shape cleanedShape(const Points& outline, double bumpArea);

// How the outline turns within a window that slides around it.
struct WindowStats {
  double avg = 0;  // by how much that differs from a circle's turn
  int neg = 0;     // at how many points it turns backward
};
// For windows of a half, a quarter and an eighth of a shape that has points.
std::array<WindowStats, 3> slidingWindowAnalysis(const Shape&);

}  // namespace VL::RedEye::HullEngine
