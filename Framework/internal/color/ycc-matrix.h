// Matrices between R'G'B' and Y'CbCr. Samples are normalised: their code divided by the largest code.
#pragma once
#include "Lattix/Color/Matrix3.h"
#include "format/pixel-format.h"

namespace VL {

struct YCCMatrix {
  LXTriple rows[3];  // one for each output: R', G', B' or Y', Cb, Cr
  LXTriple offset;
};

// `standard` is 601, 709, 2020 or 240. `depth` is 8, 10, 12 or 16 bits, or 0 for floating-point samples. For other
// values the functions return false and write nothing.
// Add the offset before multiplying by the rows.
bool get_ycc_to_rgb_matrix(int standard, bool fullRange, unsigned depth, YCCMatrix&);
// Add the offset after multiplying.
bool get_ycc_to_rgb_bias_matrix(int standard, bool fullRange, unsigned depth, YCCMatrix&);
// Add the offset after multiplying.
bool get_rgb_to_ycc_matrix(int standard, bool fullRange, unsigned depth, YCCMatrix&);

unsigned ycc_depth_of(PixelFormat);  // the depth for samples of that format

}  // namespace VL
