// The pixels of the most common PNG files, decoded in half the time that libpng takes. Internal to Codexa.
#pragma once
#include "Codexa/DecodedPixels.h"

// Decodes a file without interlacing whose samples are of the pixels' kind. `chunks` are its "IDAT" chunks, each from
// its type to its CRC. Returns false at any error; libpng then decides whether the file can be read.
bool LXDecodePNGRows(std::span<const std::span<const uint8_t>> chunks, const LXDecodedPixels&);
