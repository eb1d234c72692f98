// How a context reads and writes formats that it doesn't support: through a substitute format, a swizzle kernel and,
// for reading, a conversion of the pixels.
#pragma once
#include <functional>

#include "format/pixel-format.h"

namespace VL {

// Whether the context supports a format directly.
using FormatTest = std::function<bool(PixelFormat)>;

// Abilities of the programs that write a context's destinations.
enum ComputeFeature : uint32_t {
  kComputeScatter = 1,     // write several texels for a pixel
  kComputePackWords = 2,   // write packed words
  kComputeWriteYCC = 4,    // write both planes of Y'CbCr; needs kComputeScatter or kFragmentWriteYCC too
  kComputeSIMDGroups = 8,  // exchange values between neighbours
  kFragmentWriteYCC = 32,
};

// For formats that can't be read or written, these return an empty result and log an error.
input_swizzle_info format_swizzle_for_input(PixelFormat, const FormatTest&);
output_swizzle_info format_swizzle_for_output(PixelFormat, uint32_t computeFeatures, const FormatTest&);

}  // namespace VL
