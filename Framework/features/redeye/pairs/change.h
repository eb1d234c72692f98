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

// Without what was no redder than what lies around it, such as skin.
Points redPartOf(const Change&, const Bitmap& eye);

// The pupil with what else an engine takes for a part of it, if that is as red and makes it rounder: a catch-light may
// part them.
Points withRedOf(const Change&, const Points& pupil, const Bitmap& eye);

// So large a part of a pupil may stay red, and looks like a rim.
inline constexpr double kMostLeft = 0.12;
bool covers(const Change&, const Points& pupil, double mostLeft = kMostLeft);

}  // namespace VL::RedEye::Pairs
