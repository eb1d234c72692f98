#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Fills the pixels of a mosaic that don't work from the nearest of their colour, across the direction of an edge least.
void fillBadPixels(libraw_rawdata_t&, const codexa::BadPixels&);
// The same for hot pixels, which no file tells of: far brighter than the nearest of their colour, with no light beside
// them. Of a star or a spark the lens lets some fall on the neighbours.
void fillHotPixels(libraw_rawdata_t&);
