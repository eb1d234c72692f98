// For filters that let the edge pixels of a picture go on for ever, so that its border is like its middle.
#pragma once
#include "filters/filter-kit.h"

// What the filter made of the picture, ending as that does: pixels that were only partly the picture's still are.
Ref<VLImage> endingLike(const Ref<VLImage>& picture, const Ref<VLImage>& endless);
