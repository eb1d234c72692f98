// How large pictures are coded. The boxes of their files tell it too, but decoders go by what these headers say. For
// this layer.
#pragma once
#include <cstdint>
#include <span>

struct LXCodedSize {
  uint32_t width = 0, height = 0;            // as decoded, in whole blocks
  uint32_t shownWidth = 0, shownHeight = 0;  // what remains of it

  void growTo(const LXCodedSize&);
};

// The largest that the units tell, each after its length in 4 bytes; 0 when none does.
LXCodedSize LXCodedSizeOfHEVC(std::span<const uint8_t> units);
// The same for units whose length is a part of them.
LXCodedSize LXCodedSizeOfAV1(std::span<const uint8_t> units);
// Of one parameter set, without a length.
LXCodedSize LXCodedSizeOfHEVCUnit(std::span<const uint8_t> unit);
