// The conversions of whole buffers as plain loops: for layouts that a backend can't read and for changes of depth.
#pragma once
#include "Pixway/Pixway.h"
#include "format/pixel-format.h"

namespace VL {

// Fills the destination from the source's pixels that begin at column x and row y; what the source lacks stays as it
// is. `chroma` is the second plane of formats in two planes. Luma and chroma keep their coded range: no matrix is
// applied. Does nothing for a number without a conversion or a buffer without pixels.
void convert_pixels(const Pixway_Buffer& source, const Pixway_Buffer& chroma, int64_t x, int64_t y,
                    const Pixway_Buffer& destination, ConvertType);

}  // namespace VL
