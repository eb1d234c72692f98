#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Fills the pixels of a mosaic that don't work from the nearest of their colour, across the direction of an edge least.
void fillBadPixels(libraw_rawdata_t&, const codexa::BadPixels&);
