// For filters that may read an endless picture without bounds, as near a horizon, or much of it for little, as far
// zooms do.
#pragma once
#include "filters/filter-kit.h"

// What a filter has made around a clamped picture, a blur for one, has no edge that goes on for ever. Far out hardly
// anything changes any more, so that it gets one there: what is stored up to it is no more than twice the picture, or
// than any device holds. Other images stay.
Ref<VLImage> withEdgeFarOut(const Ref<VLImage>&);
