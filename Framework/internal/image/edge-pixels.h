// Finds partly covered pixels at the edges of images.
// Without this, a resized photo with a logo has a translucent rim after clamp, blur and crop.
#pragma once
#include "image/image.h"

namespace VL {

// For a step that draws this rectangle pixel by pixel: the part of it without the outermost pixels that are partly
// transparent because the given image ends in them. Infinite if there are none.
LXRect covered_area_over(const Image&, const LXRect& drawn);
// The same for all of the image's first `count` children from which it computes pixels at the same position.
LXRect covered_area_over_children(const Image&, const LXRect& drawn, int32_t count);

}  // namespace VL
