#include "redeye/bitmap/bitmask.h"

#include "redeye/bitmap/bitmask-measures.h"

namespace VL::RedEye {
namespace {

template <class Test>
Bitmask bitmaskWhere(const BitmapRect& bounds, const BitmapRect& examined, Test test) {
  Bitmask mask(bounds.maxcol, bounds.maxrow);
  for (int32_t y = examined.minrow; y < examined.maxrow; y++)
    for (int32_t x = examined.mincol; x < examined.maxcol; x++)
      if (test(x, y)) mask.set(x, y);
  return mask;
}

}  // namespace

Bitmask::Bitmask(int32_t width, int32_t height)
    : width_(std::max(width, 0)),
      height_(std::max(height, 0)),
      rowWords_((size_t(width_) + kWordBits - 1) / kWordBits),
      words_(rowWords_ * size_t(height_)) {}

Bitmask computeThresholdedBitmask(const Bitmap& b, int32_t threshold) {
  return bitmaskWhere(b.bounds(), b.bounds(), [&](int32_t x, int32_t y) { return b.at(x, y) > threshold; });
}

void bitmaskMinus(Bitmask& a, const Bitmask& b) {
  b.forEachSetBit(b.bounds(), [&](int32_t x, int32_t y) { a.set(x, y, false); });
}

Bitmask spreadBitmask(const Bitmask& m, bool edge) {
  return bitmaskWhere(m.bounds(), m.bounds(),
                      [&](int32_t x, int32_t y) { return m.at(x, y) || setNeighbours(m, x, y, edge) > 0; });
}

Bitmask chokeBitmask(const Bitmask& m, bool edge) {
  return bitmaskWhere(m.bounds(), m.bounds(),
                      [&](int32_t x, int32_t y) { return m.at(x, y) && setNeighbours(m, x, y, edge) == 4; });
}

Bitmask spreadBitmask3(const Bitmask& m, bool edge) {
  const BitmapRect around = bitmaskBoundingBitmapRect(m);
  return bitmaskWhere(m.bounds(), touchesEdge(around, m) ? m.bounds() : around, [&](int32_t x, int32_t y) {
    if (m.at(x, y)) return true;
    const int corners =
        m.at(x - 1, y - 1, edge) + m.at(x + 1, y - 1, edge) + m.at(x - 1, y + 1, edge) + m.at(x + 1, y + 1, edge);
    return corners + setNeighbours(m, x, y, edge) >= 2;
  });
}

}  // namespace VL::RedEye
