// Blurs and convolutions by the kernel bank. Each function returns nil for sizes that the bank doesn't support.
#pragma once
#include "filters/filter-kit.h"

// Up to this sigma a Gaussian blur is a convolution with one matrix, whose weights differ a little from the bank's.
inline constexpr double kWidestGaussianMatrix = 1.12;

Ref<VLImage> bankGaussianBlur(const Ref<VLImage>&, double sigma, const LXRect& extent, bool inFloats);
Ref<VLImage> bankUnsharpMask(const Ref<VLImage>&, double sigma, double intensity);
// The weights are in rows, from the top left.
Ref<VLImage> bankConvolution(const Ref<VLImage>&, int width, int height, double bias, const Ref<VLVector>& weights);
Ref<VLImage> bankBox(const Ref<VLImage>&, int width, int height);
Ref<VLImage> bankMedian(const Ref<VLImage>&);  // the median of 3 × 3 pixels
Ref<VLImage> bankMorphology(const Ref<VLImage>&, int width, int height, bool minimum);
