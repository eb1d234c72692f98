#pragma once
#include <span>

#include "Lattix/Geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Writes how much of each pixel a closed polygon covers, 0 to 255, into a plane of bytes. The point (x, y) is the
// centre of pixel (x, y); either winding will do; points that are not finite are skipped. Only the pixels around the
// polygon are written, and their rectangle is the answer: all zero when there are none.
BitmapRect fillPolygon(std::span<const LXPoint> points, Bitmap&);

}  // namespace VL::RedEye
