// The bright spots of a channel, from which the searches start.
#pragma once
#include <optional>

#include "redeye/bitmap/bitmask-measures.h"

namespace VL::RedEye::PointEngine {

// The pixels that nothing in a window around them exceeds.
Bitmask localMaxima(const Bitmap& channel, int32_t window);

// Returns the pixel of the region that is nearest to its centroid.
IPoint centralPixel(const Bitmask& region, const BitmapRect& around);

struct Peak {
  IPoint at;
  int32_t value = 0;
  int32_t floor = 0;  // the level around the spot; only mostIsolatedPeak() measures it
};

// The nearest local maximum above 0; without one, a peak of 0 in the corner.
Peak nearestPeak(const Bitmap& channel, IPoint);
// Of the bright maxima nearby, the one that stands highest over its floor: a glowing pupil rather than the white.
std::optional<Peak> mostIsolatedPeak(const Bitmap& luma, IPoint);

}  // namespace VL::RedEye::PointEngine
