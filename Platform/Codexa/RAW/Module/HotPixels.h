#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// The pixels of a mosaic that long exposures make bright by themselves, and those that see nothing, of which no file
// tells. A lens brings some light of the smallest star or lamp to the pixels beside it as well, though these see other
// colours, and some shade of the smallest thing; where the ground is too uneven to tell, all pixels are sound.
codexa::BadPixels hotAndDeadPixels(const libraw_rawdata_t&);
