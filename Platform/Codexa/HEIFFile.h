// How HEIF files are put together. For this layer.
#pragma once
#include "Codexa/ImageDestination.h"
#include "Codexa/Modules.h"

// Fills in what the destination says besides the pixels: metadata, quality, colours, auxiliary pictures. The input has
// the main picture's pixels.
Ref<BWData> LXMakeHEIFFile(const LXImageDestination&, const Ref<LXColorSpace>&, codexa::HEIFInput, Ref<BWError>*);
