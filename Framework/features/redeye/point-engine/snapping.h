#pragma once
#include "core/geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::PointEngine {

// Moves a point toward what is bright in a channel, further and further, until the next move would be a leap.
IPoint snapToPupil(const Bitmap& channel, IPoint);

}  // namespace VL::RedEye::PointEngine
