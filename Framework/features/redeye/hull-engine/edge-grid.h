// Sorts points into the cells of a grid, to find those near a position without looking at all of them.
#pragma once
#include <vector>

#include "Lattix/Geometry.h"
#include "redeye/bitmap/bitmap-rect.h"

namespace VL::RedEye::HullEngine {

class EdgeGrid {
 public:
  // The image must not be empty. Points outside it belong to the cells at its edge.
  explicit EdgeGrid(const BitmapRect& image)
      : columns_((image.width() + kCellSize - 1) / kCellSize),
        rows_((image.height() + kCellSize - 1) / kCellSize),
        newest_(size_t(columns_) * size_t(rows_), kNone) {}

  // Points are numbered as they come, from 0.
  void insert(LXPoint p) {
    size_t& newest = newest_[cell(cellOf(p.x, columns_), cellOf(p.y, rows_))];
    older_.push_back(newest);
    newest = older_.size() - 1;
  }

  // Visits the numbers of the points within the radius, and of others in the same cells.
  void forEachAround(LXPoint p, double radius, auto&& visit) const {
    const int32_t left = cellOf(p.x - radius, columns_), right = cellOf(p.x + radius, columns_);
    for (int32_t row = cellOf(p.y - radius, rows_), last = cellOf(p.y + radius, rows_); row <= last; row++)
      for (int32_t column = left; column <= right; column++)
        for (size_t i = newest_[cell(column, row)]; i != kNone; i = older_[i]) visit(i);
  }

 private:
  static constexpr int32_t kCellSize = 8;  // in pixels; about the radius of most searches
  static constexpr size_t kNone = SIZE_MAX;

  static int32_t cellOf(double v, int32_t cells) { return std::clamp(truncateToInt(v / kCellSize), 0, cells - 1); }
  size_t cell(int32_t column, int32_t row) const { return size_t(row) * size_t(columns_) + size_t(column); }

  int32_t columns_, rows_;
  std::vector<size_t> newest_;  // the last point added to each cell
  std::vector<size_t> older_;   // for each point, the one added to its cell before it
};

}  // namespace VL::RedEye::HullEngine
