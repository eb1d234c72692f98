// Builds HEIF files. Internal to Codexa.
#pragma once
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Modules.h"

// The HEIFInput must have the main image's pixels. Metadata, quality and colours are filled in here.
Ref<BWData> LXMakeHEIFFile(const LXWrittenPicture&, std::span<const LXImageDestination::Auxiliary>, codexa::HEIFInput,
                           Ref<BWError>*);
