// Points, circles and directions, as the steps of the analysis share them.
#pragma once
#include <array>
#include <numbers>

#include "core/geometry.h"
#include "redeye/bitmap/bitmap-rect.h"

namespace VL::RedEye::PointEngine {

inline vec2 toVector(IPoint p) { return {float(p.x), float(p.y)}; }
inline vec2 toVector(LXPoint p) { return {float(p.x), float(p.y)}; }
inline IPoint nearestPixel(vec2 p) { return {roundToInt(p.x), roundToInt(p.y)}; }
inline float squaredDistance(vec2 a, vec2 b) { return dot(a - b, a - b); }
inline float distanceBetween(vec2 a, vec2 b) { return std::sqrt(squaredDistance(a, b)); }

// Convert between coordinates of the whole bitmap and those relative to an area's top left corner.
inline IPoint pointInArea(IPoint p, const BitmapRect& area) {
  return {truncateToInt(double(p.x) - area.mincol), truncateToInt(double(p.y) - area.minrow)};
}
inline IPoint pointFromArea(IPoint p, const BitmapRect& area) {
  return {truncateToInt(double(p.x) + area.mincol), truncateToInt(double(p.y) + area.minrow)};
}

inline float radiusOfDisc(int32_t area) { return float(std::sqrt(area / std::numbers::pi)); }

// One of `count` unit vectors that share a circle evenly.
inline vec2 direction(int32_t index, int32_t count) {
  const double angle = 2 * std::numbers::pi * index / count;
  return {float(std::cos(angle)), float(std::sin(angle))};
}

// The surroundings of a spot are sampled in ten directions.
inline constexpr int32_t kRingDirections = 10;
inline IPoint ringPoint(IPoint center, int32_t index, float radius) {
  const IPoint offset = nearestPixel(direction(index, kRingDirections) * radius);
  return {center.x + offset.x, center.y + offset.y};
}

}  // namespace VL::RedEye::PointEngine
