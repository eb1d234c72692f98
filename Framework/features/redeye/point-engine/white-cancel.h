#pragma once
#include "redeye/point-engine/candidate.h"

namespace VL::RedEye::PointEngine {

// A pupil that glows white has no shades left to recover, so this paints a new one: dark, grey, a little noisy, and
// with a catch-light. Nothing without a region, or when the glow spreads far beyond the alpha.
std::optional<Planes> whiteEyeCancellation(const Candidate&, const Bitmap& alpha, const RepairData&);

}  // namespace VL::RedEye::PointEngine
