// Reads the size of an image from its HEVC or AV1 headers. The file's boxes contain it as well, but decoders go by
// these headers. Internal to Codexa.
#pragma once
#include <cstdint>
#include <span>

struct LXCodedSize {
  uint32_t width = 0, height = 0;            // as decoded, in whole blocks
  uint32_t shownWidth = 0, shownHeight = 0;  // after cropping
  // How many times the slices of HEVC data may cover the image. For AV1: 0, or infinite if there are too many OBUs.
  double times = 0;
  // 4:4:4 with scaling lists: libde265 leaves a part of the chroma factors uninitialized.
  bool lacksFactors = false;

  void add(const LXCodedSize&);
};

// Reads NAL units, each preceded by its length in 4 bytes. Returns the largest size in their
// sequence parameter sets, or 0.
LXCodedSize LXCodedSizeOfHEVC(std::span<const uint8_t> units);
// Reads AV1 units (OBUs), which contain their own length. Returns the largest size in their sequence headers, or 0.
LXCodedSize LXCodedSizeOfAV1(std::span<const uint8_t> units);
// Reads one NAL unit, without a length before it.
LXCodedSize LXCodedSizeOfHEVCUnit(std::span<const uint8_t> unit);
