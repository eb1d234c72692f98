// One pass of a Gaussian blur along one axis.
#pragma once
#include "Quarn/Bank/GaussianSteps.h"
#include "filters/filter-kit.h"

Ref<VLImage> gaussianPass(const Ref<VLImage>&, const QKBGaussianSteps&, bool horizontal);
