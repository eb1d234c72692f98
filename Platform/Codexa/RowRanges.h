// Decoding on all cores: the rows of an image are divided into ranges. Internal to Codexa.
#pragma once
#include "Codexa/Modules.h"

struct LXRowRanges {
  size_t height = 0, step = 0;  // each range begins at a multiple of `step`, the height of a strip, tile or chunk
  size_t bytes = 0;             // decompressed bytes of all ranges
  size_t buffers = 0;           // bytes that each thread allocates

  // Calls the function for each range, on several threads. Returns false if one of the calls does.
  bool forEach(const codexa::DecodeRows&) const;
};
