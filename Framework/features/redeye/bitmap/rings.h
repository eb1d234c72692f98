#pragma once
#include "Lattix/Geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Visits a ring of pixels around `center`: those at a distance of at least `from` and below `to`.
// Calls visit(p, samples), row by row.
void forEachPixelInRing(const Bitmap& bitmap, LXPoint center, double from, double to, auto&& visit) {
  forEachPixel(bitmap, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    const double distance = std::hypot(p.x - center.x, p.y - center.y);
    if (distance >= from && distance < to) visit(p, bitmap.pixel(x, y));
  });
}

}  // namespace VL::RedEye
