// The picture that a HEIF file makes of its main one and a gain map, by ISO 21496-1. For this layer.
#pragma once
#include "Codexa/HEIF/HEIFBoxList.h"
#include "Codexa/HEIF/HEIFBoxes.h"

// Adds its description. The numbers of the map are to stand at the end of the file.
void LXAddHEIFToneMap(heif::Boxes& meta, heif::Boxes& properties, const LXHEIFMain&, uint32_t gainMap,
                      size_t numbersSize);
// Fills in where they stand, the last that the description lacks.
void LXPlaceHEIFToneMap(heif::Boxes& meta, size_t place);
