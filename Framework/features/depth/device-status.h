#pragma once
#include <cstdint>

// Results of the objects that encode work for the device. These objects log nothing.
enum class DeviceStatus : int32_t {
  Success = 0,
  NoEncoder = -1,
  WrongTexture = -12780,  // a texture has the wrong kind, size or format
  TooEarly = -12782,      // a pass was encoded before the one whose results it needs
  NoResource = -12786,
};

constexpr bool failed(DeviceStatus status) { return status != DeviceStatus::Success; }
