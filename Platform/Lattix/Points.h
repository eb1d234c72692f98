#pragma once
#include <span>

#include "Lattix/Geometry.h"

// The smallest one; null for no points.
inline LXRect LXRectAroundPoints(std::span<const LXPoint> points) {
  LXRect box = LXRectNull;
  for (const LXPoint p : points) box = LXRectUnion(box, {p.x, p.y, 0, 0});
  return box;
}
