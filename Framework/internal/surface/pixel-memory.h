// The memory of an image's pixels, to tell whether two images share it.
#pragma once
#include "Plexa/Plexa.h"

class LXImage;

namespace VL {

struct PixelMemory {
  const uint8_t* first = nullptr;
  uint64_t length = 0, rowBytes = 0, pixelBytes = 0;

  bool overlaps(const PixelMemory& o) const { return first < o.first + o.length && o.first < first + length; }
};

inline PixelMemory memory_of(const Ref<Plexa>& s) {
  return {static_cast<const uint8_t*>(PlexaGetBaseAddress(s)), PlexaGetAllocSize(s), PlexaGetBytesPerRow(s),
          PlexaGetBytesPerElement(s)};
}
// Empty for images whose bytes are computed when they are asked for, since these get memory of their own.
PixelMemory memory_of(const Ref<LXImage>&);

}  // namespace VL
