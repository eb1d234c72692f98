#pragma once
#include "redeye/hull-engine/threads.h"

namespace VL::RedEye::HullEngine {

// The thread as a closed outline: ends that pass each other are cut off, and the gap is bridged through the gradient
// field. Nothing when the ends are a fifth of its length apart or more, and neither could be cut.
std::optional<Points> closedOutline(const Thread&, const Bitmap& gradient);

}  // namespace VL::RedEye::HullEngine
