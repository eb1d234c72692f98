// Where the set bits of a mask lie, and what shape they have. A rectangle limits a measure to the bits within it.
#pragma once
#include <optional>

#include "Lattix/Geometry.h"
#include "core/geometry.h"
#include "redeye/bitmap/bitmask.h"

namespace VL::RedEye {

// Returns the bounding box of all set bits; without any, the mask's own rectangle with its minima and maxima swapped.
BitmapRect bitmaskBoundingBitmapRect(const Bitmask&);
// Returns the bounding box of the region around a point: grows from the point until no set bit lies along its sides.
// All zero if the bit at the point isn't set.
BitmapRect bitmaskBoundingBitmapRectWithSeedPoint(const Bitmask&, int32_t x, int32_t y);
bool touchesEdge(const BitmapRect&, const Bitmask&);

int32_t bitmaskAreaUsingBoundingRect(const Bitmask&, const BitmapRect&);
inline int32_t bitmaskArea(const Bitmask& m) { return bitmaskAreaUsingBoundingRect(m, m.bounds()); }
// Returns the centre of the rectangle if no bit is set.
LXPoint bitmaskCentroidUsingBoundingRect(const Bitmask&, const BitmapRect&);
inline LXPoint bitmaskCentroid(const Bitmask& m) { return bitmaskCentroidUsingBoundingRect(m, m.bounds()); }
// Compares the region with the ellipse that fills the rectangle: 1 if they are equal, less by twice the fraction of the
// pixels that differ.
float bitmaskOvalnessUsingBoundingRect(const Bitmask&, const BitmapRect&);
// If several are equally near, returns the first one, row by row.
std::optional<IPoint> closestSetBitInBitmaskUsingBoundingRect(const Bitmask&, const BitmapRect&, LXPoint);

// The bitmap's gradient along the border of the region; 0 if all of the border lies at the bitmap's edge.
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
  // Set by the analysis, not by `getBitmaskInfo`: the peak within the region, and the level around it.
  int32_t localmax = 0, localfloor = 0;
};
BitmaskInfo getBitmaskInfo(const Bitmask&, const Bitmap&);

}  // namespace VL::RedEye
