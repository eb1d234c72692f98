// Undoes the conversion of an image into the working space.
#pragma once
#include "image/image.h"

// Returns the image in the colour space that it had before, if it was only cropped and moved by whole pixels since.
// Otherwise nil; also if a space is given and it is another one.
Ref<VL::Image> stillInSpace(const VL::Image*, const LXColorSpace* = nullptr);
