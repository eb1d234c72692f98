// The curve of the filter "VLToneMapHeadroom", for single values: to draw it, or to map a colour that is in no image.
#pragma once
#include "Basework/Export.h"
#include "Velorin/VLFilter.h"

// Returns the level to which the filter, with its current inputs, maps a gray of this level. Nil for any other filter.
BW_EXPORT Ref<BWNumber> VLToneMapHeadroomOutputValue(const Ref<VLFilter>&, const Ref<BWNumber>& level);
// Returns the target headroom of the filter, at least 1. 0 if it is unknown, and for any other filter.
BW_EXPORT float VLToneMapHeadroomTargetHeadroom(const Ref<VLFilter>&);
