// How HEIF files are put together. For this layer.
#pragma once
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Modules.h"

// Fills in what the picture's properties and colours say, and the auxiliary pictures. The input has the main picture's
// pixels.
Ref<BWData> LXMakeHEIFFile(const LXWrittenPicture&, std::span<const LXImageDestination::Auxiliary>, codexa::HEIFInput,
                           Ref<BWError>*);
