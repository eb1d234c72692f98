#pragma once
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

// Searches the eye on the settings' side. Takes a repair that has all but its pupil, and completes it.
OrFailure<HullRepair> searchPupil(const FaceImage&, HullRepair);

// Makes the repair of a pupil whose convex outline is already known. `face` is any repair of the same face, with or
// without a pupil. Nothing is searched; the lids are assumed to lie around the pupil.
HullRepair repairWithin(const Points& outline, const HullRepair& face, size_t side, const MeanColor&);

}  // namespace VL::RedEye::HullEngine
