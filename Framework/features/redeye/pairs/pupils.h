// What tells red pupils from the rest of an eye, once it is known how one of them looks. Sizes are those of eyes that
// are `kDistanceOfEyes` pixels apart.
#pragma once
#include "redeye/pairs/disc.h"
#include "redeye/pairs/spot.h"

namespace VL::RedEye::Pairs {

inline constexpr int kDistanceOfEyes = 80;

// The pupil in a spot that was repaired: such spots reach over its rim, which has other colours.
Spot withoutRim(const Spot&, const Bitmap& eye);

// A spot of a brown iris is darker than skin and hardly redder, and has the healthy pupil beside it: to its left or
// right in the face, where no lid or lash is.
bool mayBeIris(const Spot&, const Bitmap& eye, LXPoint eyeAxis);

struct Twin {
  Disc disc;
  MeanColor color;
  double certainty = -1;  // most healthy eyes have one below 0.1, and red ones above 0.28
};

// What looks most like the other eye's pupil, near the picture's middle.
Twin twinOf(const Spot& pupil, const Bitmap& eye);

}  // namespace VL::RedEye::Pairs
