#pragma once
#include "redeye/point-engine/repair.h"

namespace VL::RedEye::PointEngine {

// Whether what a repair takes away has the shape and the colour of a red pupil, and not those of an iris, a piece of a
// lid, or skin. The confidence is that of its prominence.
bool looksLikeRedPupil(const RepairRecord&, IPoint eye, const Bitmap& pixels, float confidence);

}  // namespace VL::RedEye::PointEngine
