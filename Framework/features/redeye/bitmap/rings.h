// A walk over the pixels whose middles lie so far from a place.
#pragma once
#include "Lattix/Geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// From one distance to below the other. Calls visit(p, samples), row by row.
void forEachPixelInRing(const Bitmap& bitmap, LXPoint center, double from, double to, auto&& visit) {
  forEachPixel(bitmap, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    const double distance = std::hypot(p.x - center.x, p.y - center.y);
    if (distance >= from && distance < to) visit(p, bitmap.pixel(x, y));
  });
}

}  // namespace VL::RedEye
