// Pictures before they were brought into the working space.
#pragma once
#include "image/image.h"

// The picture as it was in that space, or for none in whichever it came from, when nothing has happened since but that
// whole pixels were moved or cut off; else nil.
Ref<VL::Image> stillInSpace(const VL::Image*, const LXColorSpace* = nullptr);
