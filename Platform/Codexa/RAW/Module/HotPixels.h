#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// The pixels of a mosaic that long exposures make bright by themselves, which no file tells of. A lens brings some
// light of the smallest star or lamp to the pixels beside it as well, though these see other colours; where the ground
// is too uneven to tell, nothing is hot.
codexa::BadPixels hotPixels(const libraw_rawdata_t&);
