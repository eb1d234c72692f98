// Strips and tiles say of themselves what they hold, and the libraries that unpack them believe that.
#pragma once
#include <optional>

#include "Stream.h"

// Whether they can be unpacked in the time and the memory of a picture. They are no larger than told here.
bool arePartsSound(TIFF*, codexa::File, uint32_t width, uint32_t height);

// Programs for maps leave blank parts out of a file, which then have neither a place nor a length. What all samples are
// in such a part.
std::optional<double> blankOfPartLeftOut(TIFF*, uint32_t index);
