// The memory of an image's pixels, to tell whether two images share it.
#pragma once
#include "Plexa/Plexa.h"

class LXImage;

namespace VL {

struct PixelMemory {
  const uint8_t* first = nullptr;
  uint64_t length = 0, rowBytes = 0, pixelBytes = 0;

  bool overlaps(const PixelMemory& o) const { return first < o.first + o.length && o.first < first + length; }
  // Whether `o` is a part of this image that begins at its pixel (x, y).
  bool holds(const PixelMemory& o, int64_t x, int64_t y) const {
    return rowBytes == o.rowBytes && pixelBytes == o.pixelBytes &&
           o.first - first == y * static_cast<int64_t>(rowBytes) + x * static_cast<int64_t>(pixelBytes);
  }
};

inline PixelMemory memory_of(const Ref<Plexa>& s) {
  return {static_cast<const uint8_t*>(PlexaGetBaseAddress(s)), PlexaGetAllocSize(s), PlexaGetBytesPerRow(s),
          PlexaGetBytesPerElement(s)};
}
// Empty for images whose bytes are computed when they are asked for, since these get memory of their own.
PixelMemory memory_of(const Ref<LXImage>&);

}  // namespace VL
