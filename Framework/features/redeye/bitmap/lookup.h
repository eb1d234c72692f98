// Samples between the pixels of a bitmap, which must have some. The point (x, y) is the centre of pixel (x, y); points
// outside are moved to the edge, and a coordinate that is not a number counts as 0.
#pragma once
#include <array>

#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Whether the point needs no moving.
bool bilinearLookupTest(const Bitmap&, float x, float y);

int32_t bilinearLookup(const Bitmap&, float x, float y);          // the first sample
int32_t bilinearLookupAccurate(const Bitmap&, float x, float y);  // the same in 64ths: 0 to 16320
std::array<int32_t, 2> bilinearCbCrLookup(const Bitmap&, float x, float y);
std::array<int32_t, 4> bilinearARGB8LookupComponents(const Bitmap&, float x, float y);  // in the order of the samples
// In a field of gradients, four floats a pixel: a vector, which is made of length 1 again unless it is zero; a
// magnitude; and an angle, which is mixed the short way round and may so leave its range.
std::array<float, 4> bilinearFloat4LookupComponents(const Bitmap&, float x, float y);

}  // namespace VL::RedEye
