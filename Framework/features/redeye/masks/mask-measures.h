// Measurements by which the two-image repair decides whether to trust a response. Centres are columns and rows of the
// bitmap.
#pragma once
#include <array>
#include <optional>

#include "core/geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

using ByteCounts = std::array<uint64_t, 256>;
ByteCounts countBytes(const Bitmap&, int channel, const BitmapRect&);

// Return a percentile: the level below which that fraction of the bytes lies. The first function ignores bytes of 0 and
// returns 0 to 255, interpolated; the second ignores bytes of 255.
float findPercentileNonZero(const ByteCounts&, float fraction);
int percentile(const ByteCounts&, float fraction);

// The share of a disc that is above the threshold. The disc shrinks to fit the bitmap; nothing for a radius below 2.
std::optional<float> computeDensity(const Bitmap&, int channel, uint8_t threshold, IPoint center, int32_t maxRadius);

// The contrast between the quartiles of a square, which reaches that fraction of the plane's shorter side each way.
float sampleUnderCentroid(const Bitmap& plane, IPoint center, float fraction);

// By how much the values under a mask stand out from all those around the centre; 1 when they aren't higher at all.
// The mask is a channel of a bitmap of the plane's size.
float calculateMeans(const Bitmap& plane, const Bitmap& mask, int channel, IPoint center);

}  // namespace VL::RedEye
