// The f-number that a portrait is rendered with.
#pragma once
#include "Codexa/Metadata.h"
#include "Velorin/VLImage.h"

float getSimulatedApertureFromAuxMetadata(const Ref<LXImageMetadata>&);  // 0 if the metadata have no f-number

// The f-number that was requested; otherwise that of the metadata, that of the disparity's own metadata, or 4.5. It is
// limited to the tuning's range, and is at least 1.
float getSimulatedAperture(const Ref<VLImage>& disparity, Ref<LXImageMetadata>, const Ref<BWObject>& requested,
                           const Ref<BWDictionary>& tuning);
