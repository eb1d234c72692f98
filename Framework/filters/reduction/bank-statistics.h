// Statistics as the kernel bank finds them, in one step and with all digits of a float; for `withBankForm`. They are of
// all pixels of an image that has been moved to the origin, which may be of any size that a row of results can have.
#pragma once
#include "filters/filter-kit.h"

Ref<VLImage> bankMean(const Ref<VLImage>&);
Ref<VLImage> bankColumnMeans(const Ref<VLImage>&);
Ref<VLImage> bankRowMeans(const Ref<VLImage>&);    // also as a row, which begins with the lowest
Ref<VLImage> bankMinAndMax(const Ref<VLImage>&);   // two pixels
Ref<VLImage> bankRedMoments(const Ref<VLImage>&);  // the mean of what `_ACWeightedCoordinatesR` makes of the pixels
