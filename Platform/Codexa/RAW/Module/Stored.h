// Corrections of the values that a file has, before they are linearized.
#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// LibRaw applies a file's linearization table while it reads the values, but these corrections come first. So this
// removes the table from LibRaw's data and returns it; empty if there is none.
std::vector<uint16_t> takeLinearization(libraw_colordata_t&);
void correctStored(libraw_rawdata_t&, const codexa::RAWDecoder::StoredCorrections&,
                   const std::vector<uint16_t>& linearization);
