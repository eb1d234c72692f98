#pragma once
#include "redeye/two-image/face-repair.h"

namespace VL::RedEye {

// Limits the masks of both eyes to their red pupils. The repairs of the other engines are judged in the same way: a
// healthy eye's mask becomes empty, and so do both masks if only one of two red pupils would be repaired.
std::array<ImageRef, 2> masksWithinPupils(const ImageRef& primary, const LXRect& photo,
                                          const std::array<ImageRef, 2>& masks, const EyePair&);

}  // namespace VL::RedEye
