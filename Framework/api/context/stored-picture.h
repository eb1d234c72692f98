#pragma once
#include "Velorin/VLRenderDestination.h"

// The image as the destination stores it, in the order of its rows: over what is there in the rectangle, if it blends.
Ref<VLImage> storedIn(const VLRenderDestination&, Ref<VLImage>, bool blend, const LXRect& inRect);
