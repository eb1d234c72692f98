// Statistics by the kernel bank, in one step and with 32-bit floats; for `withBankForm`. They measure all pixels of an
// image that was moved to the origin. It may have any size whose results fit into a row.
#pragma once
#include "filters/filter-kit.h"

Ref<VLImage> bankMean(const Ref<VLImage>&);
Ref<VLImage> bankColumnMeans(const Ref<VLImage>&);
Ref<VLImage> bankRowMeans(const Ref<VLImage>&);    // the averages of rows, as a row of pixels from the bottom up
Ref<VLImage> bankMinAndMax(const Ref<VLImage>&);   // the minimum and the maximum, as two pixels
Ref<VLImage> bankRedMoments(const Ref<VLImage>&);  // averages the results of `_ACWeightedCoordinatesR`
