#pragma once
#include <span>

#include "Lattix/Geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Draws a closed polygon with antialiasing: writes how much of each pixel it covers, 0 to 255, into a plane of bytes.
// The point (x, y) is the centre of pixel (x, y); either winding will do; points that are infinite or NaN are skipped.
// Only the pixels around the polygon are written. Returns their rectangle, all zero if there are none.
BitmapRect fillPolygon(std::span<const LXPoint> points, Bitmap&);

}  // namespace VL::RedEye
