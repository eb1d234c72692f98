// The f-number that a portrait is rendered with.
#pragma once
#include "Codexa/Metadata.h"
#include "Velorin/VLImage.h"

float getSimulatedApertureFromAuxMetadata(const Ref<LXImageMetadata>&);  // 0 when they don't say

// The one that was asked for, or that of the metadata, or that of the disparity's own, or 4.5; within what the tuning
// allows, and at least 1.
float getSimulatedAperture(const Ref<VLImage>& disparity, Ref<LXImageMetadata>, const Ref<BWObject>& requested,
                           const Ref<BWDictionary>& tuning);
