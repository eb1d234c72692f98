// One pass of a Gaussian blur along one axis.
#pragma once
#include "Quarn/Bank/GaussianSteps.h"
#include "filters/blur/axis.h"
#include "filters/filter-kit.h"

Ref<VLImage> gaussianPass(const Ref<VLImage>&, const QKBGaussianSteps&, Axis,
                          const Ref<BWDictionary>& options = nullptr);

// A whole Gaussian blur in 32-bit floats, for filters that compare neighbours: half floats would round these to the
// same number.
Ref<VLImage> gaussianBlurInFloats(const Ref<VLImage>&, double sigma);
