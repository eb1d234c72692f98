#pragma once
#include "filters/filter-kit.h"

// Averages the square around each pixel. The width is odd. The kernels get the options.
Ref<VLImage> boxMean(const Ref<VLImage>&, int width, const Ref<BWDictionary>& options = nullptr);
