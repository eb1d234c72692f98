// Lines and polygons among pixels. The point (x, y) is the centre of pixel (x, y), and y grows downward.
#pragma once
#include <span>

#include "filters/geometry/warp-geometry.h"
#include "redeye/bitmap/bitmap-rect.h"

namespace VL::RedEye::HullEngine {

inline double cross(LXPoint a, LXPoint b) { return a.x * b.y - a.y * b.x; }
inline LXPoint unit(LXPoint v) { return v * (1 / length(v)); }
inline LXPoint originOf(const BitmapRect& r) { return {double(r.mincol), double(r.minrow)}; }

struct Line {
  LXPoint normal;  // of length 1
  double offset = 0;
  // Signed distance of a point from the line, positive on the side of the normal.
  double operator()(LXPoint p) const { return dot(normal, p) + offset; }
};

// The normal points to the right, as seen along the line. So it points into a polygon that runs clockwise.
inline Line lineThrough(LXPoint from, LXPoint to) {
  const LXPoint along = unit(to - from), normal{-along.y, along.x};
  return {normal, -dot(normal, from)};
}

// The element `steps` further in a closed outline. `steps` may be negative, and lead around more than once.
auto& around(auto& cycle, size_t index, ptrdiff_t steps) {
  const ptrdiff_t count = std::ssize(cycle), place = (ptrdiff_t(index) + steps) % count;
  return cycle[size_t(place < 0 ? place + count : place)];
}

inline LXPoint meanOf(std::span<const LXPoint> points) {
  LXPoint sum;
  for (const LXPoint& p : points) sum = sum + p;
  return sum * (1.0 / double(points.size()));
}

// Negative when the outline runs anticlockwise.
inline double clockwiseArea(std::span<const LXPoint> outline) {
  double twice = 0;
  for (size_t i = 2; i < outline.size(); i++) twice += cross(outline[i - 1] - outline[0], outline[i] - outline[0]);
  return twice / 2;
}

inline Points movedBy(std::span<const LXPoint> points, LXPoint offset) {
  Points moved;
  for (const LXPoint& p : points) moved.push_back(p + offset);
  return moved;
}

// Removes the points of a closed outline that lie within `distance` of the last point kept.
inline Points withoutRedundantPoints(const Points& outline, double distance) {
  Points kept;
  for (const LXPoint& p : outline)
    if (kept.empty() || length(p - kept.back()) > distance) kept.push_back(p);
  if (!kept.empty() && length(kept.back() - kept.front()) <= distance) kept.pop_back();
  return kept;
}

// Visits (x, y) of the pixels within the bounds whose centres lie in a convex polygon, or on its outline.
template <size_t N>
void forEachPixelIn(const LXPoint (&corners)[N], const BitmapRect& bounds, auto&& visit) {
  const auto [top, bottom] = std::ranges::minmax(corners, {}, &LXPoint::y);
  for (int32_t y = std::max(truncateToInt(std::ceil(top.y)), bounds.minrow); y < bounds.maxrow && y <= bottom.y; y++) {
    double left = HUGE_VAL, right = -HUGE_VAL;
    for (size_t i = 0; i < N; i++) {
      // Edges are followed from their upper end, so that polygons with a common edge agree on its course.
      LXPoint a = corners[i], b = corners[(i + 1) % N];
      if (a.y > b.y) std::swap(a, b);
      if (y < a.y || y > b.y || a.y == b.y) continue;
      const double x = std::lerp(a.x, b.x, (y - a.y) / (b.y - a.y));
      left = std::min(left, x);
      right = std::max(right, x);
    }
    for (int32_t x = std::max(truncateToInt(std::ceil(left)), bounds.mincol); x < bounds.maxcol && x <= right; x++)
      visit(x, y);
  }
}

}  // namespace VL::RedEye::HullEngine
