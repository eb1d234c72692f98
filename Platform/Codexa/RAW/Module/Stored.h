// What a file holds, before it is known what that means.
#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// LibRaw applies a file's table of meanings as it reads the values, but corrections come first: this takes the table
// away. Empty where there is none.
std::vector<uint16_t> takeMeanings(libraw_colordata_t&);
void correctStored(libraw_rawdata_t&, const codexa::RAWDecoder::StoredCorrections&,
                   const std::vector<uint16_t>& meanings);
