// The filter "SKFHueSaturationFilter" for single colours, so that an interface tints what it draws as it does its
// images.
#pragma once
#include "Basework/Export.h"
#include "Lattix/Color.h"
#include "Velorin/VLFilter.h"

// What the filter, with its inputs as they are, makes of the colour's components, in the colour's own space. A colour
// that hasn't three of them, such as a gray, stays as it is. Nil for any other filter.
BW_EXPORT Ref<LXColor> SKFHueSaturationColorByProcessingColor(const Ref<VLFilter>&, const Ref<LXColor>&);
