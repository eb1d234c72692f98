// Opens camera RAW files. Internal to Codexa.
#pragma once
#include "Codexa/FileFormat.h"

// Returns null for other files. Many RAW files have no signature, or that of TIFF, so this can only try to open them.
// Reports an error if the module is missing, or if a RAW file can't be read.
std::unique_ptr<LXFileReader> LXOpenRAW(const Ref<BWData>&, Ref<BWError>* error);
