// How much of each pixel belongs to the pupil: a plane of the channel's size, from 0 outside to 255 inside. Across the
// rim it follows the channel.
#pragma once
#include "redeye/point-engine/outline.h"
#include "redeye/point-engine/repair.h"

namespace VL::RedEye::PointEngine {

Bitmap computePupilAlphaMap(const Bitmap& channel, const Outline&);
// Like computePupilAlphaMap(), for a pupil whose outline can't be traced.
Bitmap extractAlpha(const Bitmap& channel, const Bitmask&);

// Measures the pupil, and then widens and softens its rim.
PupilSize featheredOutsize(Bitmap& alpha);

}  // namespace VL::RedEye::PointEngine
