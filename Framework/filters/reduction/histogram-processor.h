// The histogram of a region as a row of pixels, by the kernel bank.
#pragma once
#include "filters/filter-kit.h"

// Returns each component as the number of its bin, times unitOfBins(). With the 256 bins of bytes, the image stays as
// it is.
Ref<VLImage> inNumbersOfBins(const Ref<VLImage>&, int bins);
inline float unitOfBins(size_t bins) { return bins > 256 ? 1.f : 1.f / 255; }
// Each count is multiplied by `scale`.
Ref<VLImage> bankHistogram(const Ref<VLImage>&, const LXRect& region, int bins, double scale);
