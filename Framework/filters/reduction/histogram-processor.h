// The histogram of a region as a row of pixels, counted by the kernel bank.
#pragma once
#include "filters/filter-kit.h"

// Each count is multiplied by `scale`.
Ref<VLImage> bankHistogram(const Ref<VLImage>&, const LXRect& region, int bins, double scale);
