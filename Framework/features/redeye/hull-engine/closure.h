#pragma once
#include "redeye/hull-engine/threads.h"

namespace VL::RedEye::HullEngine {

// Makes a closed outline of a thread: cuts off ends that overlap, and bridges the gap along the gradient field. Returns
// nothing for an open thread whose ends are a fifth of its length apart or more, if neither could be cut.
std::optional<Points> closedOutline(const Thread&, const Bitmap& gradient);

}  // namespace VL::RedEye::HullEngine
