#pragma once
#include "filters/filter-kit.h"

// The mean of the square around each pixel, by kernels that get these options. Its width is odd.
Ref<VLImage> boxMean(const Ref<VLImage>&, int width, const Ref<BWDictionary>& options = nullptr);
