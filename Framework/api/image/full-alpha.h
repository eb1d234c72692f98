#pragma once
#include "Velorin/VLImage.h"

// The same colours under no more than full alpha: weights that sum to more than 1 make a picture brighter, not denser.
Ref<VLImage> withFullAlphaAtMost(const Ref<VLImage>&);
// The picture as it was before that.
Ref<VLImage> withOwnAlpha(const Ref<VLImage>&);
