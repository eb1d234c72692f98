// The pixel formats that OpenGL reads and writes without a swizzle or a conversion, and its names for them.
#pragma once
#include "WrapGL/Commands.h"
#include "device/context.h"

namespace VL {

GLFormatInfo gl_format_info_for_format(const TextureDescriptor&);
bool gl_reads(PixelFormat);
bool gl_writes(PixelFormat, DestinationType);
// The same with 16 bits for 8. Drivers that run on the processor mix samples of bytes into bytes, which are too few for
// light in the shadows; those with the sRGB curve they mix in floats.
GLFormatInfo sampled_in_full(GLFormatInfo, SampleMode = SampleMode::Linear);
size_t bytes_per_texel(const GLFormatInfo&);  // in memory

// How chroma is kept before pixels share it, by the format of the plane. What lies beyond the codes ends with them.
inline PixelFormat chroma_of_each_pixel(PixelFormat plane) {
  return format_is_float(plane) ? kVLFormatRGf : kVLFormatRG16;
}

}  // namespace VL
