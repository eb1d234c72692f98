// The catch-lights of studio lamps, which are as wide, bright and even as pupils that shine white.
#pragma once
#include "redeye/pairs/eye-view.h"

namespace VL::RedEye::Pairs {

// Whether a white spot is one, by its shape and by where in the iris it lies: most lamps are square, or stand above the
// camera. One that is round and lies right over the pupil can't be told from that. The way from the left eye to the
// right one has a length of 1.
bool isLampLight(const Change& spot, const EyeView&, const EyeViewer&, LXPoint across);

}  // namespace VL::RedEye::Pairs
