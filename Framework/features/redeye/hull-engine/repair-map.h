#pragma once
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

struct RepairMap {
  Bitmap pixels;    // B, G, R, A of the face; only the colours of the repaired pixels are changed
  BitmapRect rect;  // position of the pixels in the picture
};

// The pupil in a dark grey with a little noise, and its glint in white. `face` has the pixels of the repair's face
// rectangle. The same pixels and repair always give the same map.
OrFailure<RepairMap> repairMap(const Bitmap& face, const HullRepair&);

}  // namespace VL::RedEye::HullEngine
