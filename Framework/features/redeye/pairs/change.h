// What a repair changes of an eye. The pictures of eyes are R, G, B, A bytes in sRGB.
#pragma once
#include "filters/geometry/warp-geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::Pairs {

struct Change {
  Points pixels;  // that differ between two images of an eye, and aren't red any more
  Points left;    // that are nearly as red as they were
};
// Empty when hardly anything differs.
Change changeBetween(const Bitmap& before, const Bitmap& after);

}  // namespace VL::RedEye::Pairs
