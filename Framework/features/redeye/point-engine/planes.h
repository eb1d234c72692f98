// The engine analyses and repairs pixels as a plane of luma and one of chroma at half the size: full-range BT.601, in
// fixed point with 14 bits.
#pragma once
#include "redeye/point-engine/repair.h"

namespace VL::RedEye::PointEngine {

struct Chroma {
  int32_t cb, cr;
};
struct Color {
  int32_t r, g, b;

  bool operator==(const Color&) const = default;
  int32_t luma() const { return (4899 * r + 9617 * g + 1868 * b + 8192) >> 14; }
  // How bright the colour would be without its red.
  uint8_t shade() const { return uint8_t(std::min(g, b)); }
};

inline Color colorOf(int32_t luma, Chroma c) {
  return {clampToByte(luma + ((22970 * c.cr - 2931968) >> 14)),
          clampToByte(luma + ((2227456 - 11700 * c.cr - 5638 * c.cb) >> 14)),
          clampToByte(luma + ((29032 * c.cb - 3707904) >> 14))};
}

struct Planes {
  Bitmap luma;    // has an even width and height
  Bitmap chroma;  // Cb and Cr for each 2 × 2 pixels

  // Interpolates the chroma at a pixel of the luma from the four nearest pairs, weighted 9, 3, 3 and 1.
  Chroma chromaAt(int32_t x, int32_t y) const;
  Color colorAt(int32_t x, int32_t y) const { return colorOf(luma.at(x, y), chromaAt(x, y)); }

  // Copy a rectangle with even edges, or the whole planes.
  Planes copy(const BitmapRect& r) const { return {copyOfBitmap(luma, r), copyOfBitmap(chroma, halfBitmapRect(r))}; }
  Planes copy() const { return copy(luma.bounds()); }
};

// The sum of an alpha over the four pixels that share a pair of the chroma.
inline int32_t coverageOfBlock(const Bitmap& alpha, int32_t column, int32_t row) {
  const int32_t x = 2 * column, y = 2 * row;
  return alpha.at(x, y) + alpha.at(x + 1, y) + alpha.at(x, y + 1) + alpha.at(x + 1, y + 1);
}

// Convert between planes and RGBA pixels. Their alpha is ignored in the first direction, and becomes 255 in the second.
Planes ConvertREDEYEFORMATtoYCbCr(const Bitmap& pixels);
Bitmap ConvertYCbCrtoREDEYEFORMAT(const Planes&);

Bitmap computeChannel(const Planes&, Channel);
// A redness that skin hardly has, since green counts against it more than once.
Bitmap computeStrictRedness(const Planes&);

// Returns the bounding box of all that differs, with even edges; empty if nothing does.
BitmapRect changedRectangle(const Planes&, const Planes&);

}  // namespace VL::RedEye::PointEngine
