// Converts whole buffers on the CPU: from layouts that a backend can't read, and between depths.
#pragma once
#include "Pixway/Pixway.h"
#include "format/pixel-format.h"

namespace VL {

// Fills the destination with the source's pixels from column x and row y on. Where the source ends, the destination
// stays as it is. `chroma` is the second plane of formats with two planes. Luma and chroma keep their coded range: no
// matrix is applied. Does nothing for unknown conversions, or if a buffer has no pixels.
void convert_pixels(const Pixway_Buffer& source, const Pixway_Buffer& chroma, int64_t x, int64_t y,
                    const Pixway_Buffer& destination, ConvertType);

}  // namespace VL
