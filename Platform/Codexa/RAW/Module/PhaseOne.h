#pragma once
#include "Codexa/Modules.h"

// Whether the corrections of a Phase One back, which a file has at this offset, are safe for LibRaw. It divides by some
// of their numbers, and leaks memory if a list ends too early.
bool areCorrectionsSound(codexa::File file, size_t place);
