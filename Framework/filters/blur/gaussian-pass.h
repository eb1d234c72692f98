// One pass of a Gaussian blur along one axis.
#pragma once
#include "Quarn/Bank/GaussianSteps.h"
#include "filters/blur/axis.h"
#include "filters/filter-kit.h"

Ref<VLImage> gaussianPass(const Ref<VLImage>&, const QKBGaussianSteps&, Axis,
                          const Ref<BWDictionary>& options = nullptr);

// The whole blur, for those that compare neighbours, which half floats would round to the same number.
Ref<VLImage> gaussianBlurInFloats(const Ref<VLImage>&, double sigma);
