#pragma once
#include "Velorin/VLRenderDestination.h"

// The image as the destination stores it, in the order of its rows: over what is there in the rectangle, if it blends.
Ref<VLImage> storedIn(const VLRenderDestination&, Ref<VLImage>, bool blend, const LXRect& inRect);
// Where the destination's rows have a rectangle.
LXRect inRowsOf(const VLRenderDestination&, const LXRect&);
// The rectangle and the pixels beside it whose chroma is stored together with that of some inside.
LXRect withSharedChroma(const VLRenderDestination&, const LXRect&);
