// Where a program's arguments lie in the buffer that each of its dispatches gets: the part of the destination that is
// written, as four floats, then every argument that is no texture.
#pragma once
#include <vector>

#include "kernel/kernel.h"

namespace VL {

// The offset of an argument behind what is there already, or -1 for one that takes no room.
int32_t get_next_offset(KernelArgumentType, uint64_t& end);

struct ArgumentLayout {
  std::vector<int32_t> offsets;
  uint64_t size = 16;

  int32_t add(KernelArgumentType type) { return offsets.emplace_back(get_next_offset(type, size)); }
  int32_t add_bytes(uint64_t length);  // at a multiple of 16
};

}  // namespace VL
