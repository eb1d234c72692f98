#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

// LibRaw has taken black from the white of DNG files that tell one black for colours that each pixel has together, and
// would take it again.
void restoreWhite(libraw_colordata_t&);
// Makes black the same in all of the unpacked picture. LibRaw only adds the means of the differences between columns
// and rows to its level, and only minds patterns that tell the black of a mosaic's colours: those stay.
void evenBlack(libraw_rawdata_t&, const codexa::UnevenBlack&);
// Puts black at kSensorBlack and white at kSensorWhite, and answers the picture; nothing where there is none.
codexa::SensorValues spreadLight(libraw_rawdata_t&);
// Lets a repeated pattern of levels begin where the picture does. Before unpacking, which sorts them by colour.
void moveBlackPattern(libraw_colordata_t&, codexa::Site by);
// Takes up to so much off all levels of black, and answers how much. Below its black, LibRaw cuts off noise.
unsigned lowerBlack(libraw_colordata_t&, unsigned most);
