// The tiles in which processors go over large regions: row by row, from the lowest on.
#pragma once
#include <algorithm>
#include <vector>

#include "Lattix/Geometry.h"

// Whether anybody would live to see the end of a region. Without that, sizes from outside give tiles without end.
inline bool isWithinReach(const LXRect& region) {
  constexpr double kLongest = 1 << 24, kMostPixels = double{1 << 17} * (1 << 17);
  return region.width <= kLongest && region.height <= kLongest && region.width * region.height <= kMostPixels;
}

inline std::vector<LXRect> tilesOf(const LXRect& region) {
  constexpr double kSide = 4096;
  std::vector<LXRect> tiles;
  for (double y = 0; y < region.height; y += kSide)
    for (double x = 0; x < region.width; x += kSide)
      tiles.push_back(
          {region.x + x, region.y + y, std::min(kSide, region.width - x), std::min(kSide, region.height - y)});
  return tiles;
}
