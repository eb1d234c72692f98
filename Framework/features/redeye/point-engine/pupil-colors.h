// Classifies a pupil by its colours.
#pragma once
#include "redeye/point-engine/planes.h"

namespace VL::RedEye::PointEngine {

// The class of a pupil, by the hues and shades that are common under its mask.
enum class EyeCase { Unknown, DarkRed, DarkOrange, RedToOrange, BrightRed, Orange, Yellow, Mixed };
struct EyeColors {
  EyeCase eyeCase = EyeCase::Unknown;
  int32_t level = 0;  // the brightest of the common shades, in steps of 32
};
EyeColors examineBitmask(const Planes&, const Bitmask&);

// Measured over the pixels that are at least half covered.
struct PupilColors {
  ShadeTemplate shades;
  float meanHue = 0;  // from 0 for red to 8 for yellow
};
PupilColors examineAlpha(const Planes&, const Bitmap& alpha);

}  // namespace VL::RedEye::PointEngine
