#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Finds hot pixels in a Bayer mosaic, as long exposures have them: far brighter than the next ones of their colour,
// while the four pixels beside are dark. A star is no hot pixel, because the lens spreads its light over these as well.
codexa::BadPixels hotPixels(const libraw_rawdata_t&);
