// Kernel-language texts of which generated programs are made, besides the kernels themselves.
#pragma once
#include <string>

#include "format/pixel-format.h"

namespace VL {

enum class PixelRead { OnePlane, TwoPlanes, TwoPackedPlanes };

// The function that reads a program's input. Its parameters: the image, a second one for the chroma, the position, the
// factor from luma to chroma positions, and the transform to the image's coordinates.
std::string pixel_read_text(PixelRead, bool half);

// An expression of the colour `s`, for the swizzles that join two bytes to one value. Null for others.
const char* swizzle_expression(SwizzleType);

}  // namespace VL
