// The rule by which a picture that gets much smaller is halved first.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

namespace VL {

// How often a side can be halved exactly on its way to that scale before a reduction by 0.87 or less is left.
inline int32_t halvings_to(double scale) {
  constexpr double kMost = 30;  // no picture is larger
  const double n = std::floor(-0.2 - std::log2(scale));
  return n > 0 ? static_cast<int32_t>(std::min(n, kMost)) : 0;
}

}  // namespace VL
