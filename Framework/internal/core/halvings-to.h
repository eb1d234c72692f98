// Computes how often an image is halved, as for mipmaps, before it is drawn much smaller.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

namespace VL {

// The number of exact halvings before an image is drawn at that scale. They leave a reduction by a factor of at most
// 0.87.
inline int32_t halvings_to(double scale) {
  constexpr double kMost = 30;  // more halvings than any image allows
  const double n = std::floor(-0.2 - std::log2(scale));
  return n > 0 ? static_cast<int32_t>(std::min(n, kMost)) : 0;
}

}  // namespace VL
