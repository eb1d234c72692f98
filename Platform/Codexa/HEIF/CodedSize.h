// How large pictures are coded, and how often. The boxes of their files tell it too, but decoders go by what these
// headers say. For this layer.
#pragma once
#include <cstdint>
#include <span>

struct LXCodedSize {
  uint32_t width = 0, height = 0;            // as decoded, in whole blocks
  uint32_t shownWidth = 0, shownHeight = 0;  // what remains of it
  double times = 0;                          // that a decoder goes over it; for AV1, only whether that is too often
  // With colours for each pixel: libde265 leaves a part of the table by which they are multiplied as its memory was.
  bool lacksFactors = false;

  void add(const LXCodedSize&);
};

// Of all units, each after its length in 4 bytes: the largest size that one tells, or 0.
LXCodedSize LXCodedSizeOfHEVC(std::span<const uint8_t> units);
// The same for units whose length is a part of them.
LXCodedSize LXCodedSizeOfAV1(std::span<const uint8_t> units);
// Of one unit, without a length.
LXCodedSize LXCodedSizeOfHEVCUnit(std::span<const uint8_t> unit);
