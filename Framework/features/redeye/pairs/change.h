// The changes that a repair makes in an eye. The images of eyes are RGBA bytes in sRGB.
#pragma once
#include "filters/geometry/warp-geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::Pairs {

struct Change {
  Points pixels;  // the pixels that differ between two images of an eye, and aren't red any more
  Points left;    // the pixels that are still more than half as red as they were
};
// Empty when hardly anything differs.
Change changeBetween(const Bitmap& before, const Bitmap& after);

}  // namespace VL::RedEye::Pairs
