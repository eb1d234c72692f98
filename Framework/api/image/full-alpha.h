#pragma once
#include "Velorin/VLImage.h"

// The same colours, with alpha of a sum as 1.
Ref<VLImage> withFullAlphaAtMost(const Ref<VLImage>&);
