#pragma once
#include <array>

#include "redeye/point-engine/candidate.h"

namespace VL::RedEye::PointEngine {

// Returns the channel whose region is the pupil at the point, by the regions' sizes, shapes and overlaps.
Channel redEyeDiscernment(const std::array<Candidate, 3>& byChannel, IPoint);

}  // namespace VL::RedEye::PointEngine
