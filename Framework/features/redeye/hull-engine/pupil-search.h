#pragma once
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/stored-repair.h"

namespace VL::RedEye::HullEngine {

// Searches the eye on the settings' side. Takes a repair that has all but its pupil, and completes it.
OrFailure<HullRepair> searchPupil(const FaceImage&, const HullRepair&);

// A pupil in the other eye that is as red, where the usual search has missed it: one that looks just like that, if need
// be on copies of other sizes, in which other edges hang together.
std::optional<HullRepair> searchTwin(const FaceImage&, const HullRepair& twin);

// Lashes, glasses and the picture's edge mislead the face's points. Two pupils that are just alike tell better where
// the lids are.
void moveLidsToTwins(std::array<std::optional<HullRepair>, 2>& found);

}  // namespace VL::RedEye::HullEngine
