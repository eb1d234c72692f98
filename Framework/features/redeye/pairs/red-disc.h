// Finds the disc that looks most like a red pupil, independently of the engines' repairs.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

struct RedDisc {
  LXPoint center;
  double radius = 0;
  double logOdds = -HUGE_VAL;  // of a red pupil, from how clearly the disc ends, its tint, and how bright its red is
  Points pupil;                // the disc's pixels
};

// Returns the reddest disc whose centre lies within `reach` pixels of `place`. The image is a close-up, as RGBA bytes
// in sRGB, in which the eyes are 80 pixels apart.
RedDisc redDiscNear(const Bitmap& eye, LXPoint place, double reach);

}  // namespace VL::RedEye::Pairs
