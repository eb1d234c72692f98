#pragma once
#include "redeye/point-engine/planes.h"
#include "redeye/point-engine/tonality.h"

namespace VL::RedEye::PointEngine {

// As far as the alpha covers them, pixels turn grey, with the luma that the table gives for their shade.
Planes redEyeCancellation(const Planes&, const Bitmap& alpha, const TransferTable&);

}  // namespace VL::RedEye::PointEngine
