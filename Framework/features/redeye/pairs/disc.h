// Discs that stand out from what is around them on nearly every side, however soft or torn their edges are.
#pragma once
#include <functional>
#include <span>

#include "redeye/bitmap/bitmap.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

struct Disc {
  LXPoint center;
  double radius = 0;
  double inside = 0, outside = 0;  // the means of the samples
  double contrast = 0;             // from 0 to 1: how large the step at its edge is for the brighter side
};

enum class Tone { Bright, Dark };  // of the disc, beside what is around it

// The one with the most contrast, among those of these radii around whole pixels that are meant.
Disc clearestDisc(const Bitmap& plane, Tone, std::span<const double> radii,
                  const std::function<bool(LXPoint center, double radius)>& isMeant);

}  // namespace VL::RedEye::Pairs
