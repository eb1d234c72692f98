// Statistics by the kernel bank, in one step and with 32-bit floats; for `withBankForm`. They measure all pixels of an
// image that was moved to the origin. It may have any size whose results fit into a row.
#pragma once
#include "filters/filter-kit.h"

Ref<VLImage> bankMean(const Ref<VLImage>&);
Ref<VLImage> bankColumnMeans(const Ref<VLImage>&);
Ref<VLImage> bankRowMeans(const Ref<VLImage>&);    // also as a row, the bottom one first
Ref<VLImage> bankMinAndMax(const Ref<VLImage>&);   // two pixels
Ref<VLImage> bankRedMoments(const Ref<VLImage>&);  // averages what `_ACWeightedCoordinatesR` computes of the pixels
