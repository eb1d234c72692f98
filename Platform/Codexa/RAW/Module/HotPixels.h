#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Finds pixels of a Bayer mosaic that a long exposure has made bright: far brighter than the next of their colour,
// while the four beside are as dark as theirs. A lens spreads the light of a star over those as well.
codexa::BadPixels hotPixels(const libraw_rawdata_t&);
