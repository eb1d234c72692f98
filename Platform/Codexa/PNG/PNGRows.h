// The pixels of the most common PNG files, decoded in half the time that libpng takes. For this layer.
#pragma once
#include "Codexa/DecodedPixels.h"

// For a file without interlacing whose samples are those of the pixels' kind. The chunks are its "IDAT"s, each with its
// type and check sum. False at anything amiss, of which libpng is the judge.
bool LXDecodePNGRows(std::span<const std::span<const uint8_t>> chunks, const LXDecodedPixels&);
