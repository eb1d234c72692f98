#pragma once
#include "redeye/point-engine/planes.h"

namespace VL::RedEye::PointEngine {

// 255 for the chromas that skin can have, and 0 from one level beyond them.
uint8_t distanceMaskFromPoly(Chroma);

// The mean luma of the skin around a pupil; nothing when there is no skin.
std::optional<int32_t> averageSkinLuma(const Planes&, const Bitmap& alpha);

}  // namespace VL::RedEye::PointEngine
