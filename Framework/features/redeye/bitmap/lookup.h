// Bilinear sampling of a bitmap, which must not be empty. The point (x, y) is the centre of pixel (x, y); points
// outside are moved to the edge, and a coordinate that is NaN counts as 0.
#pragma once
#include <array>

#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Returns whether the point lies inside, so that it isn't moved.
bool bilinearLookupTest(const Bitmap&, float x, float y);

int32_t bilinearLookup(const Bitmap&, float x, float y);          // interpolates the first sample of each pixel
int32_t bilinearLookupAccurate(const Bitmap&, float x, float y);  // like bilinearLookup(), but in 64ths: 0 to 16320
std::array<int32_t, 2> bilinearCbCrLookup(const Bitmap&, float x, float y);
// Returns the four channels in the order in which the bitmap stores them.
std::array<int32_t, 4> bilinearARGB8LookupComponents(const Bitmap&, float x, float y);
// Samples a gradient field with four floats per pixel: direction (x, y), magnitude and angle. The interpolated
// direction is normalised again, unless it is zero. Angles are interpolated the short way round, so the result may
// leave their range.
std::array<float, 4> bilinearFloat4LookupComponents(const Bitmap&, float x, float y);

}  // namespace VL::RedEye
