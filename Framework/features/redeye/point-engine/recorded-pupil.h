// Recognises a recorded pupil in another copy of the photo, where the search no longer finds it: strong compression
// leaves little of a small pupil's colour, but its position stays.
#pragma once
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye::PointEngine {

// Returns whether the image is the recorded one at some size, and not a crop: whether it has the same proportions.
bool isWholePicture(const StoredPointRepair&, const Placement&);

// Returns whether a pupil fills the recorded rectangle: as dark as the recorded one, and redder than its surroundings.
bool showsPupil(const RedEyeFrame&, const BitmapRect& recorded, const ShadeTemplate&);

}  // namespace VL::RedEye::PointEngine
