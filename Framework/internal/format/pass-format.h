// Formats for intermediates.
#pragma once
#include "format/pixel-format.h"

namespace VL {

// The format with one, two or four channels and the same kind of samples as the given one.
PixelFormat format_with_channels(PixelFormat, int32_t channels);

}  // namespace VL
