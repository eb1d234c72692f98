#pragma once
#include "Velorin/VLRenderDestination.h"

// Returns the image as the destination stores it, in the order of its rows. If `blend` is set, it is blended with the
// old pixels in the rectangle.
Ref<VLImage> storedIn(const VLRenderDestination&, Ref<VLImage>, bool blend, const LXRect& inRect);
// Converts a rectangle of the image to the rows of the destination.
LXRect inRowsOf(const VLRenderDestination&, const LXRect&);
// Adds the pixels beside the rectangle that share chroma with some inside.
LXRect withSharedChroma(const VLRenderDestination&, const LXRect&);
