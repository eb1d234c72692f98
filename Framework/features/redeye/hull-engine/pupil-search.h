#pragma once
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

// Searches the eye on the settings' side. Takes a repair that has all but its pupil, and completes it.
OrFailure<HullRepair> searchPupil(const FaceImage&, HullRepair);

}  // namespace VL::RedEye::HullEngine
