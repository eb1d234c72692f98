// How renders are cut to fit the memory, in two stages with one way to halve a rectangle.
//
// First the driver cuts the output (render/tiles/tiling.cpp): a tile is halved while it is larger than a destination
// may be, or while its program graph, cut as far as the second stage can, would still take more than the budget of
// Context::bytesLimit(). What any tile needs, however small, is no reason to cut. Each tile is a render of its own,
// which computes again what it reads beyond its edges; what several tiles read alike is made once
// (render/textures/shared-results.h).
//
// Within a tile, the regions of each program are cut into 2, 4, 8, ... pieces (render/tiles/program-regions.cpp), until
// a piece with all that it reads fits the budget (render/tiles/memory-load.cpp estimates that). The pieces are made one
// after the other into one intermediate, so nothing is computed twice but what several of them read.
#pragma once
#include <array>
#include <cmath>

#include "core/geometry.h"

namespace VL::tile_policy {

inline constexpr int32_t kMostPieces = 64;       // the most pieces of all regions of a node together
inline constexpr double kSmallestSide = 16;      // smaller tiles and pieces would be mostly margins
inline constexpr uint64_t kSmallTile = 4 << 20;  // bytes; cutting such a tile gains little, so it may exceed the budget
// A small tile may take this many times the budget, or more if its halves need no less.
inline constexpr uint64_t kMostOverBudget = 2;
// For smaller budgets, a tile's halves are tried, as they may keep less memory.
inline constexpr uint64_t kSmallBudget = 256 << 20;

// Halves the longer side, at a multiple of the step: left and right, or lower and upper.
inline std::array<LXRect, 2> halves(const LXRect& r, double step = 4) {
  const auto half = [step](double side) { return std::floor(0.5 * static_cast<float>(side) / step) * step; };
  if (static_cast<float>(r.width) > static_cast<float>(r.height)) {
    const double left = half(r.width);
    return {{{r.x, r.y, left, r.height}, {r.x + left, r.y, r.width - left, r.height}}};
  }
  const double lower = half(r.height);
  return {{{r.x, r.y, r.width, lower}, {r.x, r.y + lower, r.width, r.height - lower}}};
}

}  // namespace VL::tile_policy
