// Where an eye is as red as a pupil in a flash, whatever an engine makes of it.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

struct RedDisc {
  LXPoint center;
  double radius = 0;
  double logOdds = -HUGE_VAL;  // of a red pupil: by how clearly the disc ends, its tint, and how bright its red is
  Points pupil;                // its pixels
};

// The reddest one whose middle lies within so many pixels of a place. The image is R, G, B, A bytes in sRGB, in which
// the eyes are 80 pixels apart.
RedDisc redDiscNear(const Bitmap& eye, LXPoint place, double reach);

}  // namespace VL::RedEye::Pairs
