// For filters that clamp an image, so that its border is treated like its middle.
#pragma once
#include "filters/filter-kit.h"

// For the result of a filter that clamped its image: restores the edge of the original, whose partly covered pixels are
// partly covered again.
Ref<VLImage> endingLike(const Ref<VLImage>& picture, const Ref<VLImage>& endless);
