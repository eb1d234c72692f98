// What a repair covers in the end: the red pupils of a face, by the judgement that the other engines are under, too.
#pragma once
#include "redeye/two-image/face-repair.h"

namespace VL::RedEye {

// A primary may go on beyond the edges of its photo, which then are given here.
ImageRef withExtentOfPhoto(const ImageRef& primary, const LXRect&);
LXRect extentOfPhoto(const ImageRef& primary);

struct SettledMasks {
  ImageRef areGood;                 // white everywhere when the given masks are those of two red pupils, else black
  std::array<ImageRef, 2> instead;  // otherwise these, which are a little too wide, and black for a healthy eye
};
SettledMasks settledMasks(const ImageRef& primary, const std::array<ImageRef, 2>& masks, const EyePair&);

}  // namespace VL::RedEye
