// Where the set bits of a mask lie, and what shape they have. A rectangle limits a measure to the bits within it.
#pragma once
#include <optional>

#include "Lattix/Geometry.h"
#include "core/geometry.h"
#include "redeye/bitmap/bitmask.h"

namespace VL::RedEye {

// Around all set bits; without any, the mask's own rectangle turned inside out.
BitmapRect bitmaskBoundingBitmapRect(const Bitmask&);
// Grows from a point until no set bit lies along its sides; all zero when the point is clear.
BitmapRect bitmaskBoundingBitmapRectWithSeedPoint(const Bitmask&, int32_t x, int32_t y);
bool touchesEdge(const BitmapRect&, const Bitmask&);

int32_t bitmaskAreaUsingBoundingRect(const Bitmask&, const BitmapRect&);
inline int32_t bitmaskArea(const Bitmask& m) { return bitmaskAreaUsingBoundingRect(m, m.bounds()); }
// Without set bits, the middle of the rectangle.
LXPoint bitmaskCentroidUsingBoundingRect(const Bitmask&, const BitmapRect&);
inline LXPoint bitmaskCentroid(const Bitmask& m) { return bitmaskCentroidUsingBoundingRect(m, m.bounds()); }
// 1 for the ellipse that fills the rectangle, less by twice the share of the pixels that differ from it.
float bitmaskOvalnessUsingBoundingRect(const Bitmask&, const BitmapRect&);
// Of several that are equally near, the first in the order of the rows.
std::optional<IPoint> closestSetBitInBitmaskUsingBoundingRect(const Bitmask&, const BitmapRect&, LXPoint);

// A bitmap's gradient along the border of the region; all 0 when that has no pixel off the bitmap's edge.
struct BorderContrast {
  float mean = 0, least = 0;
};
BorderContrast bitmaskContrastUsingBoundingRect(const Bitmask&, const Bitmap&, const BitmapRect&);

struct BitmaskInfo {
  LXPoint centroid;
  int32_t area = 0;
  float ovalness = 0;
  float contrast = 0, mincontrast = 0;
  BitmapRect IR;
  bool touchingEdge = false;
  // Left to the analysis: the peak within the region, and the level around it.
  int32_t localmax = 0, localfloor = 0;
};
BitmaskInfo getBitmaskInfo(const Bitmask&, const Bitmap&);

}  // namespace VL::RedEye
