// The layout of the buffer that each dispatch of a program gets: first the rectangle of the destination to write, as
// four floats, then every argument that is no texture.
#pragma once
#include <vector>

#include "kernel/kernel.h"

namespace VL {

// Appends an argument: returns its aligned offset and moves `end` behind it. -1 for types that aren't
// stored in the buffer.
int32_t get_next_offset(KernelArgumentType, uint64_t& end);

struct ArgumentLayout {
  std::vector<int32_t> offsets;
  uint64_t size = 16;

  int32_t add(KernelArgumentType type) { return offsets.emplace_back(get_next_offset(type, size)); }
  int32_t add_bytes(uint64_t length);  // appends bytes at an offset that is a multiple of 16
};

}  // namespace VL
