#pragma once
#include "Lattix/Geometry.h"

// Whether anybody would live to see the end of a region. Without that, sizes from outside give work without end.
inline bool isWithinReach(const LXRect& region) {
  constexpr double kLongest = 1 << 24, kMostPixels = double{1 << 17} * (1 << 17);
  return region.width <= kLongest && region.height <= kLongest && region.width * region.height <= kMostPixels;
}
