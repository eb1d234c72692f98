#pragma once
#include "core/geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::PointEngine {

// Moves a point to brighter pixels of a channel, further and further, until the next move would be much longer.
IPoint snapToPupil(const Bitmap& channel, IPoint);

}  // namespace VL::RedEye::PointEngine
