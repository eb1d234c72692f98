// With LERC and JBIG, each strip or tile has a header of its own, which the decompressing
// libraries trust. So it is checked here.
#pragma once
#include <optional>

#include "Stream.h"

// Whether all strips or tiles can be decompressed in reasonable time and memory. `width` and `height` are the
// most that their headers may tell.
bool arePartsSound(TIFF*, codexa::File, uint32_t width, uint32_t height);

// Map programs leave blank strips and tiles out of a file: their offset and byte count are 0. Returns the value of all
// samples of such a part, or nullopt if the file contains it.
std::optional<double> blankOfPartLeftOut(TIFF*, uint32_t index);
