// For this layer.
#pragma once
#include "Codexa/FileFormat.h"

// Null for what is no RAW file. Many have no signature and others that of TIFF, so only trying tells, and nothing does
// without the module: then there is an error, and for RAW files of a kind that can't be read.
std::unique_ptr<LXFileReader> LXOpenRAW(const Ref<BWData>&, Ref<BWError>* error);
