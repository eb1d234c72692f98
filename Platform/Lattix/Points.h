#pragma once
#include <span>

#include "Lattix/Geometry.h"

// The bounding box of the points; null if there are none.
inline LXRect LXRectAroundPoints(std::span<const LXPoint> points) {
  LXRect box = LXRectNull;
  for (const LXPoint p : points) box = LXRectUnion(box, {p.x, p.y, 0, 0});
  return box;
}
