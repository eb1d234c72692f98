// The kernel bank's forms of blurs and convolutions. Each answers nil for sizes that the bank doesn't take.
#pragma once
#include "filters/filter-kit.h"

Ref<VLImage> bankGaussianBlur(const Ref<VLImage>&, double sigma, const LXRect& extent);
// The weights run by rows, from the top left.
Ref<VLImage> bankConvolution(const Ref<VLImage>&, int width, int height, double bias, const Ref<VLVector>& weights);
Ref<VLImage> bankBox(const Ref<VLImage>&, int width, int height);
Ref<VLImage> bankMedian(const Ref<VLImage>&);  // of 3 × 3
