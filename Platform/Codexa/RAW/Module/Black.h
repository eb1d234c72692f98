#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// Corrects the white level of DNG files that have several colours per pixel and one black level. LibRaw has subtracted
// black from it, and would do so again.
void restoreWhite(libraw_colordata_t&);
// Makes the black level the same in all unpacked data. LibRaw only adds the average differences between columns and
// rows to its level. It only applies patterns with one level for each colour of a mosaic, which are left to it.
void evenBlack(libraw_rawdata_t&, const codexa::UnevenBlack&);
// Scales the values so that black is kSensorBlack and white kSensorWhite. Returns the image; empty if there is none.
codexa::SensorValues spreadLight(libraw_rawdata_t&);
// Moves a pattern of black levels so that it begins where the image does. Call this before unpacking,
// which sorts the levels by colour.
void moveBlackPattern(libraw_colordata_t&, codexa::Site by);
// Lowers all black levels by up to `most`, because LibRaw cuts off noise below black. Returns by how much.
unsigned lowerBlack(libraw_colordata_t&, unsigned most);
