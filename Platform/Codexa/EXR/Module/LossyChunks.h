#pragma once
#include <ImfInputPart.h>

#include "Codexa/Modules.h"

// The library takes a chunk of lossy compression at its word. Where its channels need more than it has unpacked, they
// show what the memory held before. Throws for such files, whose chunks are listed at that place.
void checkLossyChunks(Imf::InputPart&, codexa::File, size_t places);
