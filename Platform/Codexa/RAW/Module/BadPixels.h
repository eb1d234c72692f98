#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Fills in the bad pixels of a mosaic from the nearest ones of their colour: across or down, whichever differ less.
void fillBadPixels(libraw_rawdata_t&, const codexa::BadPixels&);
