// The pixels in which a picture ends.
#pragma once
#include <array>

#include "image/image.h"

namespace VL {

std::array<LXRect, 4> outermost_pixels(const LXRect&);  // of each side

// Of what a step draws pixel by pixel there: those that the picture it reads doesn't fade, infinite if it fades none.
LXRect unfaded_by(const Image&, const LXRect& drawn);

}  // namespace VL
