// The two-image repair treats eyes of three sizes differently, and blends some of its numbers between them.
#pragma once
#include <algorithm>

#include "Velorin/VLDualRedEyeFunctions.h"

namespace VL::RedEye {

inline const char* tagForEye(RedEyeSize size) {
  return size == RedEyeSize::Small ? "S" : size == RedEyeSize::Medium ? "M" : "L";
}

// Maps x linearly from a … b to c … d, and clamps it to that range.
inline float stretch(float x, float a, float b, float c, float d) {
  return std::max(c, std::min(d, (x - a) / (b - a) * (d - c) + c));
}

inline float interpolate(float a, float b, float t) {
  return std::clamp(a + (b - a) * t, std::min(a, b), std::max(a, b));
}

}  // namespace VL::RedEye
