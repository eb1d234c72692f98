#pragma once
#include <cstdint>

// Results of the objects that encode work for the device. These objects log nothing.
enum class DeviceStatus : int32_t {
  Success = 0,
  NoEncoder = -1,
  WrongTexture = -12780,  // of another kind, size or format
  TooEarly = -12782,      // a pass before the one whose results it needs
  NoResource = -12786,
};

constexpr bool failed(DeviceStatus status) { return status != DeviceStatus::Success; }
