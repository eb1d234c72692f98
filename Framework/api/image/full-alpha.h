#pragma once
#include "Velorin/VLImage.h"

// Clamps alpha to 1 and keeps the colours. Sums of images can have a larger alpha.
Ref<VLImage> withFullAlphaAtMost(const Ref<VLImage>&);
