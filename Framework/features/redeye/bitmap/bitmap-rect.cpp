/*
 * Computes new rectangles from old ones. Sums and doublings are formed in double, which holds them
 * exactly, and return to whole numbers through withEdges, so an edge beyond 32 bits is clamped
 * instead of overflowing. Intersection, union and halving can't leave that range and work on the
 * integers directly.
 */
#include "redeye/bitmap/bitmap-rect.h"

namespace VL::RedEye {
namespace {

BitmapRect withEdges(double mincol, double minrow, double maxcol, double maxrow) {
  return makeBitmapRect(truncateToInt(mincol), truncateToInt(minrow), truncateToInt(maxcol), truncateToInt(maxrow));
}

BitmapRect moved(const BitmapRect& r, double dx, double dy) {
  return withEdges(r.mincol + dx, r.minrow + dy, r.maxcol + dx, r.maxrow + dy);
}

}  // namespace

BitmapRect insetBitmapRect(const BitmapRect& r, int32_t dx, int32_t dy) {
  return withEdges(double(r.mincol) + dx, double(r.minrow) + dy, double(r.maxcol) - dx, double(r.maxrow) - dy);
}

BitmapRect offsetBitmapRect(const BitmapRect& r, int32_t dx, int32_t dy) { return moved(r, dx, dy); }

BitmapRect relativeBitmapRect(const BitmapRect& r, const BitmapRect& frame) {
  return moved(r, -double(frame.mincol), -double(frame.minrow));
}

// Rectangles that don't overlap give minima at or beyond the maxima, which empty() recognises:
// columns 0 to 4 and 6 to 9 give 6 to 4.
BitmapRect intersectBitmapRects(const BitmapRect& a, const BitmapRect& b) {
  return {std::max(a.minrow, b.minrow), std::min(a.maxrow, b.maxrow), std::max(a.mincol, b.mincol),
          std::min(a.maxcol, b.maxcol)};
}

BitmapRect unionBitmapRects(const BitmapRect& a, const BitmapRect& b) {
  return {std::min(a.minrow, b.minrow), std::max(a.maxrow, b.maxrow), std::min(a.mincol, b.mincol),
          std::max(a.maxcol, b.maxcol)};
}

BitmapRect halfBitmapRect(const BitmapRect& r) { return {r.minrow / 2, r.maxrow / 2, r.mincol / 2, r.maxcol / 2}; }

BitmapRect twiceBitmapRect(const BitmapRect& r) {
  return withEdges(2.0 * r.mincol, 2.0 * r.minrow, 2.0 * r.maxcol, 2.0 * r.maxrow);
}

// Clearing the lowest bit rounds down, also below zero, so the maxima get 1 first: columns 3 to 7
// become 2 to 8, and a maximum of 8 stays 8.
BitmapRect evenBitmapRect(const BitmapRect& r) {
  const BitmapRect grown = withEdges(r.mincol, r.minrow, r.maxcol + 1.0, r.maxrow + 1.0);
  return {grown.minrow & ~1, grown.maxrow & ~1, grown.mincol & ~1, grown.maxcol & ~1};
}

BitmapRect alignedBitmapRectAroundPoint(int32_t x, int32_t y, int32_t radius) {
  const double reach = radius;
  return evenBitmapRect(withEdges(x - reach, y - reach, x + reach + 1, y + reach + 1));
}

BitmapRect clipBitmapRectToWidthAndHeight(const BitmapRect& r, int32_t width, int32_t height) {
  return intersectBitmapRects(r, makeBitmapRect(0, 0, width & ~1, height & ~1));
}

}  // namespace VL::RedEye
