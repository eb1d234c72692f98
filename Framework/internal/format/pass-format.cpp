/*
 * Picks an intermediate's format by sample type; the float tests come first because floats also
 * count as deep.
 */
#include "format/pass-format.h"

namespace VL {

PixelFormat format_with_channels(PixelFormat f, int32_t channels) {
  const auto of = [&](PixelFormat one, PixelFormat two, PixelFormat four) {
    // Any count besides 1 and 2, including 3, gets four channels.
    return channels == 1 ? one : channels == 2 ? two : four;
  };
  if (format_is_full_float(f)) return of(kVLFormatRf, kVLFormatRGf, kVLFormatRGBAf);
  if (format_is_half_float(f)) return of(kVLFormatRh, kVLFormatRGh, kVLFormatRGBAh);
  if (format_is_deep(f)) return of(kVLFormatR16, kVLFormatRG16, kVLFormatRGBA16);
  return of(kVLFormatR8, kVLFormatRG8, kVLFormatBGRA8);
}

}  // namespace VL
