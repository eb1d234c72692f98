// The memory for decoded pixels, and the runs in which strips and tiles provide them.
#pragma once
#include "Codexa/PixelKind.h"

struct Target {
  uint8_t* pixels;
  size_t rowBytes;
  LXPixelKind kind;
  uint16_t* alpha;  // the alpha of CMYK and L*a*b* pixels, which have no room for it; otherwise null
  uint8_t* at(size_t x, size_t y) const { return pixels + y * rowBytes + x * kind.bytes(); }
};

// Pixels of one row, as a strip or tile has them.
struct Run {
  const uint8_t* bytes;
  uint32_t x, y, length;
  size_t stride;       // samples from pixel to pixel
  size_t first, used;  // the first of a pixel's samples that the run has, and their number
};
