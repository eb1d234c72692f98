// Runs one of the pixel conversions between a source and a surface.
#pragma once
#include "Plexa/Plexa.h"
#include "format/pixel-format.h"
#include "values/bitmap.h"

namespace VL {

class Context;

// Converts the pixels from column x and row y on: those of `source`, or of `bitmap` if `source` is nil. Does nothing if
// `destination` is nil or the source can't be read.
void convert_buffer(const Context&, const Ref<Plexa>& source, int64_t x, int64_t y, const Bitmap* bitmap,
                    const Ref<Plexa>& destination, ConvertType);

}  // namespace VL
