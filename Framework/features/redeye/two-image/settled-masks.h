// What a repair covers in the end: the red pupils of a face, by the judgement that the other engines are under, too.
#pragma once
#include "redeye/two-image/face-repair.h"

namespace VL::RedEye {

struct SettledMasks {
  ImageRef areGood;                // white everywhere when the given masks are those of two red pupils, else black
  std::array<ImageRef, 2> pupils;  // which no mask leaves, a little too wide; black for a healthy eye, all white for
                                   // pupils that shine white
};
SettledMasks settledMasks(const ImageRef& primary, const LXRect& photo, const std::array<ImageRef, 2>& masks,
                          const EyePair&);

}  // namespace VL::RedEye
