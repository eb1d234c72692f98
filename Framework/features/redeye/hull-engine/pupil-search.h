#pragma once
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

// Searches the eye on the settings' side. Takes a repair that has all but its pupil, and completes it.
OrFailure<HullRepair> searchPupil(const FaceImage&, HullRepair);

// The repair of a pupil whose convex outline was found in some other way, in a face whose repair has any pupil or none.
// Nothing is searched; the lids are taken to lie around it.
HullRepair repairWithin(const Points& outline, const HullRepair& face, size_t side, const MeanColor&);

}  // namespace VL::RedEye::HullEngine
