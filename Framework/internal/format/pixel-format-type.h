// Type codes for the pixels of surfaces and video buffers: four characters, or a small number.
#pragma once
#include "format/pixel-format.h"

namespace VL {

using PixelFormatType = uint32_t;

constexpr PixelFormatType pixelFormatType(const char (&c)[5]) {
  return uint32_t(uint8_t(c[0])) << 24 | uint32_t(uint8_t(c[1])) << 16 | uint32_t(uint8_t(c[2])) << 8 | uint8_t(c[3]);
}
constexpr PixelFormatType pixelFormatType(uint32_t number) { return number; }

PixelFormatType PixelFormatType_from_format(PixelFormat);         // 0 if there is no exact match
PixelFormatType PixelFormatType_approx_from_format(PixelFormat);  // the nearest one that can hold the pixels
PixelFormat format_from_PixelFormatType(PixelFormatType);
bool PixelFormatType_is_source_supported(PixelFormatType);
bool plexa_destination_format_supported_p(PixelFormatType);

}  // namespace VL
