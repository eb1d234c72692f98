// Masks of the pupil, with each pixel's coverage as a byte. The bitmaps that are passed in must hold zeros.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/hull-engine/hull.h"

namespace VL::RedEye::HullEngine {

// Writes the recognition map with its contrast stretched, separately for each direction from the hull's centroid:
// across the hull's edge it falls from 255 to 0, however strong that edge is.
void stretchAcrossHull(const Bitmap& recognition, const ConvexHull&, Bitmap& mask);

// Writes 255 up to a pixel beyond the hull; from there the field fades to 0 at a distance of `kHullReach` pixels.
inline constexpr double kHullReach = 3;
void renderHullField(const ConvexHull&, Bitmap& field);

}  // namespace VL::RedEye::HullEngine
