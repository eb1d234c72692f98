// How many bytes each part of a file has. Some programs write nothing there, or too much, for parts that aren't
// compressed.
#pragma once
#include "Stream.h"

// Whether lengths are missing or reach beyond the file, but all parts lie apart in it as the picture needs them.
bool areLengthsDispensable(TIFF*, codexa::File);
