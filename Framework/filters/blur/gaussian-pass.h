// One pass of a Gaussian blur along one axis.
#pragma once
#include "filters/filter-kit.h"

// `variance` is in squared pixels of the image, at most about 11. `reduced`: the image was made smaller by the Gaussian
// reductions, which have blurred it already. The image itself when the pass would change nothing.
Ref<VLImage> gaussianPass(const Ref<VLImage>&, double variance, bool horizontal, bool reduced);
