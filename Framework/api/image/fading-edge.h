#pragma once
#include "Velorin/VLImage.h"

// Whether pixels at the edge may be only partly the picture's, as those are of one that was moved by half a pixel.
bool fadesAtEdge(const Ref<VLImage>&);
// Its extent, which then ends between pixels.
LXRect extentBetweenPixels(const Ref<VLImage>&);
