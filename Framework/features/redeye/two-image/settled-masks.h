#pragma once
#include "redeye/two-image/face-repair.h"

namespace VL::RedEye {

// What the masks of both eyes cover of their red pupils. By the judgement that the other engines are under too, nothing
// is left of the mask of a healthy eye, nor of either one if only one of two red pupils would be repaired.
std::array<ImageRef, 2> masksWithinPupils(const ImageRef& primary, const LXRect& photo,
                                          const std::array<ImageRef, 2>& masks, const EyePair&);

}  // namespace VL::RedEye
