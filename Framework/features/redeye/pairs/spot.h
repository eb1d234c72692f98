// A round part of a small picture of an eye, and its colours. The pictures are R, G, B, A bytes in sRGB.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

struct Spot {
  LXPoint center;
  double radius = 0;
  MeanColor color, around;  // the medians of what it covers, and of what surrounds it

  explicit operator bool() const { return radius > 0; }
};

Spot spotAt(const Bitmap& eye, LXPoint center, double radius);
// What differs between two pictures of an eye, with its colours in the first. False when hardly anything does.
Spot changedSpot(const Bitmap& before, const Bitmap& after);

}  // namespace VL::RedEye::Pairs
