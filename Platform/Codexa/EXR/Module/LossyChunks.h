#pragma once
#include <ImfInputPart.h>

#include "Codexa/Modules.h"

// The library takes a chunk of lossy compression at its word. Where its channels need more than it has unpacked, they
// show what the memory held before. Throws for such files.
void checkLossyChunks(Imf::InputPart&, codexa::File, size_t headersEnd);
