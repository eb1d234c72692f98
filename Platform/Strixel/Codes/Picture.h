// The images that a search for symbols works on. Pixel (x, y) covers the square from (x, y) to (x + 1, y + 1).
#pragma once
#include <memory>

#include "Strixel/CodesModule.h"

namespace codes {

struct Picture {
  Picture(int width, int height)
      : width(width),
        height(height),
        gray(std::make_unique_for_overwrite<uint8_t[]>(static_cast<size_t>(width) * height)) {}
  operator Pixels() const { return {gray.get(), width, height, static_cast<size_t>(width)}; }
  uint8_t* row(int y) { return gray.get() + static_cast<size_t>(y) * width; }

  int width, height;
  std::unique_ptr<uint8_t[]> gray;
};

inline const uint8_t* rowOf(const Pixels& p, int y) { return p.gray + static_cast<size_t>(y) * p.rowBytes; }
inline Pixels partOf(const Pixels& p, int x, int y, int width, int height) {
  return {rowOf(p, y) + x, width, height, p.rowBytes};
}

Picture inverted(const Pixels&);
Picture mirrored(const Pixels&);  // left to right
Picture halved(const Pixels&);    // leaves out the last column or row if their number is odd
Picture doubled(const Pixels&);

}  // namespace codes
