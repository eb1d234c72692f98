// For filters that clamp an image, so that its border is treated like its middle.
#pragma once
#include "filters/filter-kit.h"

// Gives the result of such a filter the edge of the original image: its partly covered pixels are partly covered again.
Ref<VLImage> endingLike(const Ref<VLImage>& picture, const Ref<VLImage>& endless);
