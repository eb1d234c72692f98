#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Makes black the same in all of the unpacked picture. LibRaw only adds the means of the differences to its level.
void evenBlack(libraw_rawdata_t&, const codexa::UnevenBlack&);
