// The "tmap" item, an image that is derived from the primary one and a gain map (ISO 21496-1). Internal to Codexa.
#pragma once
#include "Codexa/HEIF/HEIFBoxList.h"
#include "Codexa/HEIF/HEIFBoxes.h"

// Adds the "tmap" item. Its data, the metadata of the gain map, must then be added at the end of the file.
void LXAddHEIFToneMap(heif::Boxes& meta, heif::Boxes& properties, const LXHEIFMain&, uint32_t gainMap,
                      size_t numbersSize);
// Sets the offset of the "tmap" item's data in the file, which is only known after the other boxes are written.
void LXPlaceHEIFToneMap(heif::Boxes& meta, size_t place);
