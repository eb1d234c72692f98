// The pixel formats that OpenGL reads and writes without a swizzle or a conversion, and its names for them.
#pragma once
#include "WrapGL/Commands.h"
#include "device/context.h"

namespace VL {

GLFormatInfo gl_format_info_for_format(const TextureDescriptor&);
bool gl_reads(PixelFormat);
bool gl_writes(PixelFormat, DestinationType);
// The format with 16 bits in place of 8, for linear sampling. Software drivers interpolate 8-bit texels to 8 bits,
// which isn't enough for linear values in the shadows. They interpolate sRGB textures in floats.
GLFormatInfo sampled_in_full(GLFormatInfo, SampleMode = SampleMode::Linear);
size_t bytes_per_texel(const GLFormatInfo&);  // in memory

// The format of chroma before it is subsampled to `plane`. The integer format clamps values that the plane can't hold.
inline PixelFormat chroma_of_each_pixel(PixelFormat plane) {
  return format_is_float(plane) ? kVLFormatRGf : kVLFormatRG16;
}

}  // namespace VL
