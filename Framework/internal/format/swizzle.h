// How a context reads and writes a format that it doesn't take itself: through a substitute, a swizzle kernel and, for
// reading, a conversion of the pixels.
#pragma once
#include <functional>

#include "format/pixel-format.h"

namespace VL {

// Whether the context takes a format directly.
using FormatTest = std::function<bool(PixelFormat)>;

// What the programs that write a context's destinations can do.
enum ComputeFeature : uint32_t {
  kComputeScatter = 1,     // write several texels for a pixel
  kComputePackWords = 2,   // write packed words
  kComputeWriteYCC = 4,    // write both planes of Y'CbCr; needs kComputeScatter or kFragmentWriteYCC too
  kComputeSIMDGroups = 8,  // exchange values between neighbours
  kFragmentWriteYCC = 32,
};

// Empty results, and a line in the render log, for formats that can't be read or written.
input_swizzle_info format_swizzle_for_input(PixelFormat, const FormatTest&);
output_swizzle_info format_swizzle_for_output(PixelFormat, uint32_t computeFeatures, const FormatTest&);

}  // namespace VL
