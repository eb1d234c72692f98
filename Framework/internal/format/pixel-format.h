// The pixel formats and what each is made of. Every fact about a format follows from its one row in the table.
#pragma once
#include <cstddef>
#include <cstdint>

#include "format/pixel-format-table.h"

namespace VL {

// The code's high byte is the kind of sample, the low byte the layout of the channels. Signed, because callers test for
// "less than 1": 0 is no format, -1 is kVLFormatAllowSRGB.
using PixelFormat = int32_t;

inline constexpr PixelFormat kVLFormatNil = 0;
inline constexpr PixelFormat kVLFormatAllowSRGB = -1;
#define VL_FORMAT(code, identifier, name, components, bitsPerComponent, bitsPerPixel) \
  inline constexpr PixelFormat kVLFormat##identifier = code;
VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT

}  // namespace VL
