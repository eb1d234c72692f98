// The chunks of a PNG file that hold its pixels, made on all cores. Internal to Codexa.
#pragma once
#include "Codexa/ImageRows.h"

// Returns the "IDAT" chunks and "IEND"; empty if the pixels can't be read.
std::vector<std::vector<uint8_t>> LXEncodePNGPixels(const Ref<LXImage>&, const LXPixelKind&);

inline constexpr size_t kLXLongestPNGRow = 1 << 30;  // in bytes: a chunk holds whole rows
