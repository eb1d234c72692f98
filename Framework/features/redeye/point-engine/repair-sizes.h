// Limits for a repair, from the distance between the eyes (IOD): how large it may be, and how far from the eye.
#pragma once
#include "core/settings.h"

namespace VL::RedEye::PointEngine {

inline constexpr float kMaxIOD = 4000;

inline float upperRepairSize(float IOD, bool phoneModel) {
  return float(phoneModel ? 0.136 : 25 / (IOD + 20.0) + 0.13) * IOD;
}
inline float lowerRepairSize(float IOD, bool phoneModel) {
  return float(phoneModel ? 0.056 : 1 / (IOD - 20.0) + 0.08) * IOD;
}

inline float upperRepairDistanceFraction(float IOD) {
  const int32_t disabled = VL_DISABLE_REDEYE_SEARCH();
  return disabled == 1 ? 0 : float(50 / (IOD + 150.0) + 0.08) / (disabled == 2 ? 2 : 1);
}
inline float upperRepairDistance(float IOD) { return upperRepairDistanceFraction(IOD) * IOD; }

}  // namespace VL::RedEye::PointEngine
