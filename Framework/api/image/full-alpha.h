#pragma once
#include "Velorin/VLImage.h"

// Whether a step of the recipe may have made alpha larger than 1, as a sum of images does.
bool mayExceedFullAlpha(const Ref<VLImage>&);
// Clamps alpha to 1 and keeps the colours.
Ref<VLImage> withFullAlphaAtMost(const Ref<VLImage>&);
