// Where pixels lie, to tell whether two pictures share them.
#pragma once
#include "Plexa/Plexa.h"

class LXImage;

namespace VL {

struct PixelMemory {
  const uint8_t* first = nullptr;
  uint64_t length = 0, rowBytes = 0, pixelBytes = 0;

  bool overlaps(const PixelMemory& o) const { return first < o.first + o.length && o.first < first + length; }
  // Whether its pixels are those of the other, which begins at that pixel of this.
  bool holds(const PixelMemory& o, int64_t x, int64_t y) const {
    return rowBytes == o.rowBytes && pixelBytes == o.pixelBytes &&
           o.first - first == y * static_cast<int64_t>(rowBytes) + x * static_cast<int64_t>(pixelBytes);
  }
};

inline PixelMemory memory_of(const Ref<Plexa>& s) {
  return {static_cast<const uint8_t*>(PlexaGetBaseAddress(s)), PlexaGetAllocSize(s), PlexaGetBytesPerRow(s),
          PlexaGetBytesPerElement(s)};
}
// Nothing for an image whose bytes are made when they are asked for: those go to memory of their own.
PixelMemory memory_of(const Ref<LXImage>&);

}  // namespace VL
