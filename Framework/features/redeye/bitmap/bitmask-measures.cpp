/*
 * Measures the shape of the set bits in a mask, and how strongly its border stands out in a
 * picture. getBitmaskInfo finds the bounding box first and hands it to the other measures, which
 * then need to look only inside it. Coordinates of mask and bitmap must agree, since the same x
 * and y address both.
 */
#include "redeye/bitmap/bitmask-measures.h"

#include <cstdlib>

namespace VL::RedEye {

BitmapRect bitmaskBoundingBitmapRect(const Bitmask& mask) {
  BitmapRect r{mask.height(), 0, mask.width(), 0};
  mask.forEachSetBit(mask.bounds(), [&](int32_t x, int32_t y) {
    // The bottom edge takes the newest row without a maximum, so this needs the bits to arrive in
    // order of rising rows.
    r = {std::min(r.minrow, y), y + 1, std::min(r.mincol, x), std::max(r.maxcol, x + 1)};
  });
  return r;
}

BitmapRect bitmaskBoundingBitmapRectWithSeedPoint(const Bitmask& mask, int32_t x, int32_t y) {
  if (!mask.at(x, y)) return {};
  BitmapRect r = makeBitmapRect(x, y, x + 1, y + 1);
  const auto inColumn = [&](int32_t c) { return bitmaskAreaUsingBoundingRect(mask, {r.minrow, r.maxrow, c, c + 1}); };
  const auto inRow = [&](int32_t row) {
    return bitmaskAreaUsingBoundingRect(mask, {row, row + 1, r.mincol, r.maxcol});
  };
  // A wider box tests longer rows and a higher one longer columns, so growth on one side can
  // reveal bits on another; it repeats until a round changes nothing. Since whole edges are
  // tested, the box may take in bits that aren't connected to the seed.
  for (BitmapRect before; before != r;) {
    before = r;
    while (inColumn(r.mincol - 1)) r.mincol--;
    while (inColumn(r.maxcol)) r.maxcol++;
    while (inRow(r.minrow - 1)) r.minrow--;
    while (inRow(r.maxrow)) r.maxrow++;
  }
  return r;
}

bool touchesEdge(const BitmapRect& r, const Bitmask& mask) {
  return r.minrow <= 0 || r.mincol <= 0 || r.maxrow >= mask.height() || r.maxcol >= mask.width();
}

int32_t bitmaskAreaUsingBoundingRect(const Bitmask& mask, const BitmapRect& r) {
  int32_t area = 0;
  mask.forEachSetBit(r, [&](int32_t, int32_t) { area++; });
  return area;
}

LXPoint bitmaskCentroidUsingBoundingRect(const Bitmask& mask, const BitmapRect& r) {
  int64_t columns = 0, rows = 0, count = 0;
  mask.forEachSetBit(r, [&](int32_t x, int32_t y) { columns += x, rows += y, count++; });
  // Without bits, the middle of the rectangle stands in, rounded to a whole pixel: columns 3 to 8
  // give 5.
  if (!count) return {double((int64_t{r.mincol} + r.maxcol) / 2), double((int64_t{r.minrow} + r.maxrow) / 2)};
  const float share = 1 / float(count);
  return {float(columns) * share, float(rows) * share};
}

float bitmaskOvalnessUsingBoundingRect(const Bitmask& mask, const BitmapRect& r) {
  if (r.empty()) return 1;
  const float fx = 1 / float(r.width()), fy = 1 / float(r.height());
  // Fixed point: the rectangle is 4096 units wide and high, and steps from pixel to pixel have 12 more bits.
  constexpr int32_t kRadius = 2048;
  const int32_t stepX = roundToInt(fx * 0x1p24f), stepY = roundToInt(fy * 0x1p24f);
  // Returns the centre of a pixel relative to the middle of the box: for a width of 4 these are
  // -1536, -512, 512 and 1536.
  const auto centred = [](int32_t i, int32_t step) { return ((i * step + (step >> 1) + 2048) >> 12) - kRadius; };
  int64_t mismatches = 0;
  for (int32_t y = r.minrow; y < r.maxrow; y++)
    for (int32_t x = r.mincol; x < r.maxcol; x++) {
      const int32_t u = centred(x - r.mincol, stepX), v = centred(y - r.minrow, stepY);
      mismatches += (u * u + v * v < kRadius * kRadius) != mask.at(x, y);
    }
  // Ranges from 1, where each pixel agrees with the inscribed ellipse, to -1, where none does. A
  // filled 4 × 4 box differs at its four corners and gives 1 - 8 / 16 = 0.5.
  return float(1 + double(fx) * (double(fy) * double(-2 * mismatches)));
}

std::optional<IPoint> closestSetBitInBitmaskUsingBoundingRect(const Bitmask& mask, const BitmapRect& r, LXPoint p) {
  std::optional<IPoint> closest;
  // Starts at the squared diagonal of the mask, so a point far outside may find nothing. Of
  // equally near bits, the first visited wins.
  float least = float(mask.width()) * float(mask.width()) + float(mask.height()) * float(mask.height());
  mask.forEachSetBit(r, [&](int32_t x, int32_t y) {
    const float dx = float(x - p.x), dy = float(y - p.y), distance = dx * dx + dy * dy;
    if (distance < least) least = distance, closest = {x, y};
  });
  return closest;
}

BorderContrast bitmaskContrastUsingBoundingRect(const Bitmask& mask, const Bitmap& b, const BitmapRect& r) {
  int64_t sum = 0;
  int32_t least = INT32_MAX, pixels = 0;
  // The bitmap is inset by a pixel because each gradient reads all eight neighbours.
  mask.forEachSetBit(intersectBitmapRects(r, insetBitmapRect(b.bounds(), 1, 1)), [&](int32_t x, int32_t y) {
    if (setNeighbours(mask, x, y) == 4) return;
    const auto across = [&](int32_t dx, int32_t dy) { return std::abs(b.at(x - dx, y - dy) - b.at(x + dx, y + dy)); };
    // Adds the differences across the pixel in four directions. At an upright edge between 50 and
    // 200 they are 0, 150, 150 and 150, together 450.
    const int32_t gradient = across(0, 1) + across(1, 1) + across(1, 0) + across(-1, 1);
    sum += gradient;
    least = std::min(least, gradient);
    pixels++;
  });
  if (!pixels) return {};
  return {float(sum) / float(pixels), float(least)};
}

// A mask without bits gets area 0 but ovalness 1, so the ovalness means something only together
// with the area.
BitmaskInfo getBitmaskInfo(const Bitmask& mask, const Bitmap& bitmap) {
  const BitmapRect r = bitmaskBoundingBitmapRect(mask);
  const BorderContrast border = bitmaskContrastUsingBoundingRect(mask, bitmap, r);
  return {.centroid = bitmaskCentroidUsingBoundingRect(mask, r),
          .area = bitmaskAreaUsingBoundingRect(mask, r),
          .ovalness = bitmaskOvalnessUsingBoundingRect(mask, r),
          .contrast = border.mean,
          .mincontrast = border.least,
          .IR = r,
          .touchingEdge = touchesEdge(r, mask)};
}

}  // namespace VL::RedEye
