// The histogram of a region as a row of pixels, counted by the kernel bank.
#pragma once
#include "filters/filter-kit.h"

// For fewer than 256 bins, each component as the byte that is the number of its bin.
Ref<VLImage> inBytesOfBins(const Ref<VLImage>&, int bins);
// Each count is multiplied by `scale`.
Ref<VLImage> bankHistogram(const Ref<VLImage>&, const LXRect& region, int bins, double scale);
