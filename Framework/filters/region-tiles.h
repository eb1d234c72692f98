// The tiles in which processors go over large regions: row by row, from the lowest on.
#pragma once
#include <algorithm>
#include <vector>

#include "Lattix/Geometry.h"

inline std::vector<LXRect> tilesOf(const LXRect& region) {
  constexpr double kSide = 4096;
  std::vector<LXRect> tiles;
  for (double y = 0; y < region.height; y += kSide)
    for (double x = 0; x < region.width; x += kSide)
      tiles.push_back(
          {region.x + x, region.y + y, std::min(kSide, region.width - x), std::min(kSide, region.height - y)});
  return tiles;
}
