// A pupil in another copy of its picture, where no search finds it any more: strong compression leaves little of a
// small one's colour, but all of its place.
#pragma once
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye::PointEngine {

// Whether the picture is the recorded one at some size. A crop has other sides, nearly always.
bool isWholePicture(const StoredPointRepair&, const Placement&);

// Whether a pupil fills the rectangle that was recorded: one as dark as that, and redder than what is around.
bool showsPupil(const RedEyeFrame&, const BitmapRect& recorded, const ShadeTemplate&);

}  // namespace VL::RedEye::PointEngine
