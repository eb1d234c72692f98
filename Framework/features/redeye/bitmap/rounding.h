// Conversions to integers for any number: results beyond 32 bits saturate, and NaN becomes 0.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

namespace VL::RedEye {

// Toward zero.
inline int32_t truncateToInt(double v) {
  return v == v ? static_cast<int32_t>(std::clamp<double>(v, INT32_MIN, INT32_MAX)) : 0;
}

// Rounds to the nearest integer, and halves to the even one.
inline int32_t roundToInt(double v) {
  return v == v ? static_cast<int32_t>(std::lrint(std::clamp<double>(v, INT32_MIN, INT32_MAX))) : 0;
}

inline uint8_t clampToByte(int32_t v) { return static_cast<uint8_t>(std::clamp(v, 0, 255)); }

}  // namespace VL::RedEye
