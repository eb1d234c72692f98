// The curve of the filter "VLToneMapHeadroom", for single values: to draw it, or to map a colour that is in no image.
#pragma once
#include "Basework/Export.h"
#include "Velorin/VLFilter.h"

// What the filter, with its inputs as they are, makes of a gray of that level. Nil for any other filter.
BW_EXPORT Ref<BWNumber> VLToneMapHeadroomOutputValue(const Ref<VLFilter>&, const Ref<BWNumber>& level);
// The headroom that it maps to: its input, at least 1, or 0 for one that isn't known and for any other filter.
BW_EXPORT float VLToneMapHeadroomTargetHeadroom(const Ref<VLFilter>&);
