// Sets of line segments, and the geometry that the estimators need.
#pragma once
#include <cmath>
#include <vector>

#include "core/perspective.h"

namespace VL::Perspective {

using Lines = std::vector<Line>;

// One value for the lines that are vertical in the scene, and one for the horizontal ones.
template <class T>
struct Families {
  T v, h;
};

inline float cross(vec2 a, vec2 b) { return a.x * b.y - a.y * b.x; }
inline float length(vec2 v) { return std::sqrt(dot(v, v)); }
inline float length(const Line& line) { return length(line.b - line.a); }
inline vec2 midpoint(const Line& line) { return (line.a + line.b) / 2; }
// A unit vector. For a line without length it is NaN, which fails every comparison.
inline vec2 direction(const Line& line) { return (line.b - line.a) / length(line); }
inline Line project(const LXMatrix3& m, const Line& line) { return {project(m, line.a), project(m, line.b)}; }

inline float totalLength(const Lines& lines) {
  float sum = 0;
  for (const Line& line : lines) sum += length(line);
  return sum;
}

// The area of the box around both lines.
inline float areaSpanned(const Line& first, const Line& second) {
  const vec4 box = bbox({first.a, first.b, second.a, second.b});
  return box.z * box.w;
}

// Converts from a bitmap's coordinates, whose rows count from the top, to those of an image.
inline Lines flipped(Lines lines, float height) {
  for (Line& line : lines) line = {{line.a.x, height - line.a.y}, {line.b.x, height - line.b.y}};
  return lines;
}

}  // namespace VL::Perspective
