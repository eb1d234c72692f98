// Applies the filter "SKFHueSaturationFilter" to single colours, so that a user interface can tint what it draws like
// its images.
#pragma once
#include "Basework/Export.h"
#include "Lattix/Color.h"
#include "Velorin/VLFilter.h"

// Returns the colour that the filter, with its current inputs, makes of this one, in the same colour space. Colours
// without three components, such as grays, are returned as they are. Nil for any other filter.
BW_EXPORT Ref<LXColor> SKFHueSaturationColorByProcessingColor(const Ref<VLFilter>&, const Ref<LXColor>&);
