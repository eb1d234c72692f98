// What a repair changes of an eye. The pictures of eyes are R, G, B, A bytes in sRGB.
#pragma once
#include "filters/geometry/warp-geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::Pairs {

// What differs between two pictures of an eye, and isn't red any more. False when hardly anything does.
struct Change {
  Points pixels;
  LXPoint center;
  double radius = 0;  // of a disc of as many pixels
  Points left;        // what is nearly as red as it was, anywhere

  explicit operator bool() const { return radius > 0; }
};
Change changeBetween(const Bitmap& before, const Bitmap& after);

}  // namespace VL::RedEye::Pairs
