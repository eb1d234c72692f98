// The binary metadata of a gain map by ISO 21496-1, as HEIF files and newer JPEG files have them. Applications see the
// same values as "HDRToneMap" tags. Internal to Codexa.
#pragma once
#include <span>

#include "Codexa/Metadata.h"

// Nil when the numbers are damaged, or of a later version.
Ref<LXImageMetadata> LXReadGainMapNumbers(std::span<const uint8_t>);
// Empty when the metadata lack a value.
std::vector<uint8_t> LXWriteGainMapNumbers(const Ref<LXImageMetadata>&);
