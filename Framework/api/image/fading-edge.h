#pragma once
#include "Velorin/VLImage.h"

// Whether pixels at the edge may be only partly covered, as after a move by half a pixel.
bool fadesAtEdge(const Ref<VLImage>&);
// The exact extent, which then ends between pixels; VLImage::extent() rounds it out.
LXRect extentBetweenPixels(const Ref<VLImage>&);
