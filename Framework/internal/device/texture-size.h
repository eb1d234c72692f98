// How large textures may be.
#pragma once
#include <algorithm>
#include <cstdint>

#include "core/settings.h"

namespace VL {

// Of what a device can hold, as much as VL_MAX_TEXTURE_SIZE allows; 0 and less set no limit.
inline uint64_t allowed_texture_size(uint64_t side) {
  const auto limit = VL_MAX_TEXTURE_SIZE();
  return limit > 0 ? std::min(side, static_cast<uint64_t>(limit)) : side;
}

}  // namespace VL
