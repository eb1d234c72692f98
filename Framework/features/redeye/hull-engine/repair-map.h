#pragma once
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

struct RepairMap {
  Bitmap pixels;    // B, G, R, A; those that aren't repaired, and all alphas, are the face's own
  BitmapRect rect;  // their place in the picture
};

// The pupil in a dark grey with a little noise, and its glint in white. `face` has the pixels of the repair's face
// rectangle. The same pixels and repair always give the same map.
OrFailure<RepairMap> repairMap(const Bitmap& face, const HullRepair&);

}  // namespace VL::RedEye::HullEngine
