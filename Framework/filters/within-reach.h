#pragma once
#include "Lattix/Geometry.h"

// Whether a region is small enough to be finished in reasonable time. Untrusted sizes could otherwise cause endless
// work.
inline bool isWithinReach(const LXRect& region) {
  constexpr double kLongest = 1 << 24, kMostPixels = double{1 << 17} * (1 << 17);
  return region.width <= kLongest && region.height <= kLongest && region.width * region.height <= kMostPixels;
}
