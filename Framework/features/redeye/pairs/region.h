// Some pixels of an eye: their shape, and how red they are beside others. Holes don't matter to a shape.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

// The unit vectors all around.
inline constexpr int kDirections = 16;
using Ways = std::array<LXPoint, kDirections>;
const Ways& allWays();

// Whichever way the region lies.
struct Sides {
  double shortest = 0, longest = 0;
};
Sides sidesOf(const Points&);
inline double elongationOf(const Points& region) {
  const Sides sides = sidesOf(region);
  return sides.longest / sides.shortest;
}
// What is longer than any pupil is the red edge of a lid.
inline bool isEdgeOfLid(const Points& region) { return elongationOf(region) > 2; }

// A convex one. The margin runs from the middle of a region's outermost pixels, usually to where a soft edge ends.
Points outlineAround(const Points& region, double margin = 0.9);

MeanColor colorOf(const Points&, const Bitmap& eye);
}  // namespace VL::RedEye::Pairs
