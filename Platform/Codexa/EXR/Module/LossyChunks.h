#pragma once
#include <ImfInputPart.h>

#include "Codexa/Modules.h"

// Throws if a chunk with lossy compression (DWAA or DWAB) has less data than its channels need: the library would show
// what its memory contained before. `places` is the offset of the table that has the chunks' offsets.
void checkLossyChunks(Imf::InputPart&, codexa::File, size_t places);
