// Limits the size of textures.
#pragma once
#include <algorithm>
#include <cstdint>

#include "core/settings.h"

namespace VL {

// The largest side of a texture: the device's, or VL_MAX_TEXTURE_SIZE if that is smaller and above 0.
inline uint64_t allowed_texture_size(uint64_t side) {
  const auto limit = VL_MAX_TEXTURE_SIZE();
  return limit > 0 ? std::min(side, static_cast<uint64_t>(limit)) : side;
}

}  // namespace VL
