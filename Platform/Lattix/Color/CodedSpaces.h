// Colour spaces by their codes in ITU-T H.273, which are used in image files, profiles and video streams.
#pragma once
#include "Lattix/Color/Matrix3.h"
#include "Lattix/ColorSpace.h"

struct LXColorCode {
  uint16_t primaries = 2, transfer = 2;  // 2: unspecified
  bool operator==(const LXColorCode&) const = default;
};

// Returns one shared object for each code. What is unspecified is taken from sRGB. Nil if both are unspecified, for
// unknown codes, and for gray with PQ or HLG.
Ref<LXColorSpace> LXColorSpaceCreateWithCode(LXColorCode, LXColorSpaceModel = kLXColorSpaceModelRGB);
LXColorCode LXColorSpaceGetCode(const Ref<LXColorSpace>&);

const LXPrimaries* LXPrimariesWithCode(int);  // null for unknown codes
