#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Lets colours that each pixel has together share one black: LibRaw takes the same white from all of them, less the
// black that they have in common.
void shareBlack(libraw_rawdata_t&);
// Makes black the same in all of the unpacked picture. LibRaw only adds the means of the differences to its level.
void evenBlack(libraw_rawdata_t&, const codexa::UnevenBlack&);
// Lets a repeated pattern of levels begin where the picture does. Before unpacking, which sorts them by colour.
void moveBlackPattern(libraw_colordata_t&, codexa::Site by);
