// The formats that passes write for one another.
#pragma once
#include "format/pixel-format.h"

namespace VL {

// With one, two or four channels, whose samples are of that format's kind.
PixelFormat format_with_channels(PixelFormat, int32_t channels);

}  // namespace VL
