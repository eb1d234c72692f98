#pragma once
#include "Codexa/Modules.h"

// Whether LibRaw can bear the corrections for a Phase One back's pixels, which a file has at this place: it divides by
// some numbers there, and never frees the memory for those of a list that ends too early.
bool areCorrectionsSound(codexa::File file, size_t place);
