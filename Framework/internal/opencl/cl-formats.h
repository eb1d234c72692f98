#pragma once
#include "Quill/OpenCLPixels.h"
#include "WrapCL/Image.h"
#include "format/pixel-format.h"

namespace VL {

// Empty for formats that OpenCL doesn't have; these are read and written through another format.
wrapcl::Format cl_image_format_for_format(PixelFormat);

// How a kernel reads pixels of an OpenCL image.
quill::OpenCLPixels cl_reading(const wrapcl::Pixels&, bool linear, bool clamped);

// The format in which an intermediate is kept: the one that is wanted, if the device both reads and writes it, or one
// with more channels.
PixelFormat cl_intermediate_format(const wrapcl::Device&, PixelFormat wanted);

}  // namespace VL
