// What the colours of a pupil tell about it.
#pragma once
#include "redeye/point-engine/planes.h"

namespace VL::RedEye::PointEngine {

// By the hues and shades that are common under a mask.
enum class EyeCase { Unknown, DarkRed, DarkOrange, RedToOrange, BrightRed, Orange, Yellow, Mixed };
struct EyeColors {
  EyeCase eyeCase = EyeCase::Unknown;
  int32_t level = 0;  // the brightest of the common shades, in steps of 32
};
EyeColors examineBitmask(const Planes&, const Bitmask&);

// Of the pixels that are at least half covered.
struct PupilColors {
  ShadeTemplate shades;
  float meanHue = 0;  // from 0 for red to 8 for yellow
};
PupilColors examineAlpha(const Planes&, const Bitmap& alpha);

}  // namespace VL::RedEye::PointEngine
