#pragma once
#include "redeye/point-engine/face/face.h"
#include "redeye/point-engine/frame.h"

namespace VL::RedEye::PointEngine {

// Tries a repair at the most prominent spot near each eye, and keeps those that look like a pupil's.
void autoRepairFace(RedEyeFrame&, const Face&);

}  // namespace VL::RedEye::PointEngine
