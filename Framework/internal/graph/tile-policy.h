// How renders are cut to fit the memory, in two stages with one way to halve a rectangle.
#pragma once
#include <array>
#include <cmath>

#include "core/geometry.h"

namespace VL::tile_policy {

inline constexpr int32_t kMostPieces = 64;       // of all regions of a node
inline constexpr double kSmallestSide = 16;      // of tiles and of pieces: smaller ones would be mostly margins
inline constexpr uint64_t kSmallTile = 4 << 20;  // bytes; cutting such a tile gains little, so it may exceed the budget
inline constexpr uint64_t kMostOverBudget = 2;   // times the budget, unless its halves need no less
inline constexpr uint64_t kSmallBudget =
    256 << 20;  // bytes; below it, two halves are tried if they may keep less in memory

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
