// Finds partly covered pixels at the edges of images.
// Without this, a resized photo with a logo has a translucent rim after clamp, blur and crop.
#pragma once
#include "image/image.h"

namespace VL {

// For a step that draws this rectangle pixel by pixel: the part of it without the outermost pixels that are partly
// transparent because the given image ends in them. Infinite if there are none.
LXRect opaque_area_over(const Image&, const LXRect& drawn);

}  // namespace VL
