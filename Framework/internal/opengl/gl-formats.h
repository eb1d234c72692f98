// The pixel formats that OpenGL reads and writes without a swizzle or a conversion, and its names for them.
#pragma once
#include "WrapGL/Commands.h"
#include "device/context.h"

namespace VL {

GLFormatInfo gl_format_info_for_format(const TextureDescriptor&);
bool gl_reads(PixelFormat);
bool gl_writes(PixelFormat, DestinationType);
size_t bytes_per_texel(const GLFormatInfo&);  // in memory

}  // namespace VL
