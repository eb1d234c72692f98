// Colour spaces by the numbers of ITU-T H.273, which image files, profiles and streams of video use.
#pragma once
#include "Lattix/ColorSpace.h"
#include "Lattix/Matrix3.h"

struct LXColorCode {
  uint16_t primaries = 2, transfer = 2;  // 2 is "not told"
  bool operator==(const LXColorCode&) const = default;
};

// One shared object for each code. What is not told is as in sRGB. Nil when nothing is told, or something unknown; and
// for gray values of high dynamic range, which no gray space has.
Ref<LXColorSpace> LXColorSpaceCreateWithCode(LXColorCode, LXColorSpaceModel = kLXColorSpaceModelRGB);
LXColorCode LXColorSpaceGetCode(const Ref<LXColorSpace>&);

const LXPrimaries* LXPrimariesWithCode(int);  // null for unknown ones
