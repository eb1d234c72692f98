// How much of each pixel is pupil, a byte a pixel. The masks are made in bitmaps of zeros.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/hull-engine/hull.h"

namespace VL::RedEye::HullEngine {

// The recognition map, stretched in each direction from the hull's centroid so that it falls from 255 to 0 across the
// hull's edge there, however strong that edge is.
void stretchAcrossHull(const Bitmap& recognition, const ConvexHull&, Bitmap& mask);

// 255 up to a pixel beyond the hull, from where it fades until `kHullReach`.
inline constexpr double kHullReach = 3;
void renderHullField(const ConvexHull&, Bitmap& field);

}  // namespace VL::RedEye::HullEngine
