#pragma once
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

// Searches the eye on the settings' side. Takes a repair that has all but its pupil, and completes it.
OrFailure<HullRepair> searchPupil(const FaceImage&, const HullRepair&);

using Pupils = std::array<std::optional<HullRepair>, 2>;  // by side

// Searches an eye again, with the other one's pupil as a pattern, when only that was found. Doubtful pupils stay if the
// other eye has one like them.
void completePair(const FaceImage&, Pupils& found);

// The repair of a pupil whose convex outline was found in some other way, in a face whose repair has any pupil or none.
// Nothing is searched; the lids are taken to lie around it.
HullRepair repairWithin(const Points& outline, const HullRepair& face, size_t side, const MeanColor&);

// Lashes, glasses and the picture's edge mislead the face's points. Two pupils that are just alike tell better where
// the lids are.
void moveLidsToTwins(Pupils& found);

}  // namespace VL::RedEye::HullEngine
