// Checks the byte counts of strips and tiles. Some programs write none, or too large ones, if there is no compression.
#pragma once
#include "Stream.h"

// Whether byte counts are missing or exceed the file, but can be derived: there is no compression, and all strips or
// tiles lie in the file without overlapping.
bool areLengthsDispensable(TIFF*, codexa::File);
