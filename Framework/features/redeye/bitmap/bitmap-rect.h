// Rectangles of whole pixels, with rows from the top. Nothing here normalises an empty or inverted one, and edges that
// would pass the range of 32 bits stay at its limits.
#pragma once
#include <cstdint>

#include "redeye/bitmap/rounding.h"

namespace VL::RedEye {

// The maxima are exclusive.
struct BitmapRect {
  int32_t minrow = 0, maxrow = 0, mincol = 0, maxcol = 0;

  int32_t width() const { return truncateToInt(double(maxcol) - mincol); }
  int32_t height() const { return truncateToInt(double(maxrow) - minrow); }
  bool empty() const { return maxrow <= minrow || maxcol <= mincol; }
  bool contains(int32_t x, int32_t y) const { return x >= mincol && x < maxcol && y >= minrow && y < maxrow; }
  bool contains(const BitmapRect& r) const {
    return r.mincol >= mincol && r.maxcol <= maxcol && r.minrow >= minrow && r.maxrow <= maxrow;
  }
  bool operator==(const BitmapRect&) const = default;
};

// Columns first, unlike the fields.
inline BitmapRect makeBitmapRect(int32_t mincol, int32_t minrow, int32_t maxcol, int32_t maxrow) {
  return {minrow, maxrow, mincol, maxcol};
}

BitmapRect insetBitmapRect(const BitmapRect&, int32_t dx, int32_t dy);  // negative insets grow
BitmapRect offsetBitmapRect(const BitmapRect&, int32_t dx, int32_t dy);
// Returns the first rectangle in coordinates relative to the top left corner of `frame`.
BitmapRect relativeBitmapRect(const BitmapRect&, const BitmapRect& frame);
BitmapRect intersectBitmapRects(const BitmapRect&, const BitmapRect&);
BitmapRect unionBitmapRects(const BitmapRect&, const BitmapRect&);  // the edges of empty rectangles count too

// Luma rectangles have even edges, so that each has an exact half in the chroma plane.
BitmapRect halfBitmapRect(const BitmapRect&);
BitmapRect twiceBitmapRect(const BitmapRect&);
BitmapRect evenBitmapRect(const BitmapRect&);  // the smallest one around it with even edges
BitmapRect alignedBitmapRectAroundPoint(int32_t x, int32_t y, int32_t radius);
// Clips to an image of this size, without its last row or column if their number is odd.
BitmapRect clipBitmapRectToWidthAndHeight(const BitmapRect&, int32_t width, int32_t height);

}  // namespace VL::RedEye
