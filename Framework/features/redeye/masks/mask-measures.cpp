/*
 * Reduces the pixels around a centre to single numbers: percentiles, the share of bright bytes,
 * and contrasts. Both percentile functions use one search for the bin where the running count
 * reaches its target. Squares are cut to the plane, so a centre near an edge gets fewer samples.
 */
#include "redeye/masks/mask-measures.h"

#include <numeric>
#include <span>

#include "redeye/bitmap/rounding.h"

namespace VL::RedEye {
namespace {

// Returns how many bins hold that share of the total, with a fraction of the last one. Nothing if the share is less
// than a pixel.
std::optional<float> binsUpTo(std::span<const uint64_t> bins, float share) {
  // With bins of 2, 4 and 4 and a share of 0.5, the target is 5 and the result 1 + 3 / 4 = 1.75.
  // An empty bin is never the divisor, because it can't lift the count to a target that wasn't
  // reached before.
  const double target = std::floor(float(std::reduce(bins.begin(), bins.end())) * share);
  double before = 0;
  for (size_t i = 0; target > 0 && i < bins.size(); before += double(bins[i++]))
    if (before + double(bins[i]) >= target) return float(double(i) + (target - before) / double(bins[i]));
  return std::nullopt;
}

BitmapRect squareAround(IPoint center, const Bitmap& plane, double fraction) {
  const int32_t reach = truncateToInt(float(std::min(plane.width, plane.height) * fraction));
  return intersectBitmapRects(insetBitmapRect(makeBitmapRect(center.x, center.y, center.x, center.y), -reach, -reach),
                              plane.bounds());
}

}  // namespace

ByteCounts countBytes(const Bitmap& bitmap, int channel, const BitmapRect& r) {
  ByteCounts counts{};
  for (int32_t y = r.minrow; y < r.maxrow; y++)
    for (int32_t x = r.mincol; x < r.maxcol; x++) counts[bitmap.pixel(x, y)[channel]]++;
  return counts;
}

// The 1 makes up for the skipped bin of zeros. The scale then brings the upper end of the last bin
// from 256 to 255.
float findPercentileNonZero(const ByteCounts& counts, float fraction) {
  const std::optional<float> bins = binsUpTo(std::span(counts).subspan(1), fraction);
  return bins ? (1 + *bins) * 255 / 256 : 0;
}

int percentile(const ByteCounts& counts, float fraction) {
  return int(std::round(binsUpTo(std::span(counts).first(255), std::clamp(fraction, 0.f, 1.f)).value_or(0)));
}

std::optional<float> computeDensity(const Bitmap& bitmap, int channel, uint8_t threshold, IPoint c, int32_t maxRadius) {
  // This is negative for a centre outside the bitmap, which is thus refused as well.
  const int64_t r = std::min({bitmap.width - 1 - c.x, bitmap.height - 1 - c.y, c.x - 1, c.y - 1, maxRadius});
  if (r < 2) return std::nullopt;
  int64_t all = 0, above = 0;
  for (int64_t j = -r; j <= r; j++)
    for (int64_t i = -r; i <= r; i++) {
      if (i * i + j * j >= r * r) continue;
      all++;
      above += bitmap.pixel(c.x + int32_t(i), c.y + int32_t(j))[channel] > threshold;
    }
  return float(above) / float(all);
}

float sampleUnderCentroid(const Bitmap& plane, IPoint center, float fraction) {
  const ByteCounts counts = countBytes(plane, 0, squareAround(center, plane, fraction));
  // Quartiles of 50 and 150 give 100 / 200 = 0.5.
  const int low = percentile(counts, 0.25f), high = percentile(counts, 0.75f);
  return low + high ? float(high - low) / float(high + low) : 0;
}

float calculateMeans(const Bitmap& plane, const Bitmap& mask, int channel, IPoint center) {
  struct Mean {
    double sum = 0, count = 0;
    void add(uint8_t value) { sum += value, count++; }
    double value() const { return sum / std::max(count, 1.0); }
  } all, masked;
  const BitmapRect r = squareAround(center, plane, 0.3);
  for (int32_t y = r.minrow; y < r.maxrow; y++)
    for (int32_t x = r.mincol; x < r.maxcol; x++) {
      all.add(plane.at(x, y));
      if (mask.pixel(x, y)[channel]) masked.add(plane.at(x, y));
    }
  // An empty mask has a mean of 0 and so gives 1 too. Means of 150 and 50 give 0.5, but a mask
  // that is hardly brighter gives almost 0.
  const double m = masked.value(), a = all.value();
  return m > a ? float((m - a) / (m + a)) : 1;
}

}  // namespace VL::RedEye
