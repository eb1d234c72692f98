/*
 * Finds a bright spot near a point by choosing a peak, a seed and a threshold, and then flooding
 * from the seed. computeBitmask and computeReflectionBitmask share descentNear for the seed, pick
 * their thresholds in different ways, and both end in recomputeBitmask. That last step needs
 * nothing but the channel and the flood, so a recorded flood can be repeated without a search.
 */
#include "redeye/point-engine/pupil-region.h"

#include "redeye/bitmap/seed-fill.h"
#include "redeye/point-engine/face/peaks.h"
#include "redeye/point-engine/geometry.h"
#include "redeye/point-engine/histogram.h"
#include "redeye/point-engine/thresholds.h"

namespace VL::RedEye::PointEngine {
namespace {

// Starts from the middle of the nearest region that is about as bright as the peak.
std::optional<Descent> descentNear(const Bitmap& channel, IPoint point, int32_t peak, Levels levels) {
  // The trial threshold lies two thirds of the way from the median to the top, and has to stay
  // below the top for the peak to stand above it. With a median of 60 and a top of 120 it is (60 +
  // 240) / 3 = 100. With both at 120 it would be 120, and drops to 119.
  const int32_t top = std::min(levels.high, peak);
  if (levels.high > peak) levels.median = std::min(levels.median, peak - 1);
  int32_t threshold = (levels.median + 2 * top) / 3;
  if (threshold == top) threshold--;

  std::optional<IPoint> seed;
  float least = INFINITY;
  forEachComponent(computeThresholdedBitmask(channel, threshold), [&](const Bitmask& region, const BitmapRect& r) {
    const IPoint middle = centralPixel(region, r);
    if (const float d = squaredDistance(toVector(middle), toVector(point)); d < least) least = d, seed = middle;
  });
  if (!seed) {
    complain("computeBitmask: connected pieces search failed");
    return std::nullopt;
  }
  return Descent{channel, *seed, top, levels.low};
}

int32_t meanOfRing(const Bitmap& channel, IPoint center, float radius) {
  int32_t sum = 0, count = 0;
  for (int32_t i = 0; i < kRingDirections; i++)
    if (const IPoint p = ringPoint(center, i, radius); channel.bounds().contains(p.x, p.y))
      sum += channel.at(p.x, p.y), count++;
  return count ? roundToInt(float(sum) / float(count)) : 0;
}

}  // namespace

std::optional<PupilRegion> computeBitmask(const Bitmap& channel, Channel kind, IPoint point, float IOD) {
  const std::optional<Peak> peak = kind == kLuma ? mostIsolatedPeak(channel, point) : nearestPeak(channel, point);
  if (!peak) return std::nullopt;
  Levels levels = histogramBitmap(channel);
  // The peak replaces the histogram's high level, so that the descent starts from the peak itself
  // even if it exceeds that level.
  if (kind == kLuma) levels.high = peak->value;
  const std::optional<Descent> descent = descentNear(channel, point, peak->value, levels);
  if (!descent) return std::nullopt;

  const std::optional<int32_t> threshold = IOD > 0         ? thresholdBySize(*descent, IOD)
                                           : kind == kLuma ? thresholdByShape(*descent)
                                                           : thresholdBeforeBreakout(*descent);
  if (!threshold) return std::nullopt;
  std::optional<PupilRegion> region = recomputeBitmask(channel, {descent->seed, *threshold});
  if (!region) return std::nullopt;
  BitmaskInfo& info = region->info;
  info.localmax = peak->value;
  info.localfloor = kind == kLuma ? peak->floor : meanOfRing(channel, peak->at, radiusOfDisc(info.area));
  return region;
}

std::optional<PupilRegion> computeReflectionBitmask(const Bitmap& luma, IPoint point) {
  const std::optional<Descent> descent =
      descentNear(luma, point, nearestPeak(luma, point).value, histogramBitmap(luma));
  if (!descent) return std::nullopt;
  return recomputeBitmask(luma, {descent->seed, thresholdOfReflection(*descent)});
}

std::optional<PupilRegion> recomputeBitmask(const Bitmap& channel, const Flood& flood) {
  Bitmask mask(channel.width, channel.height);
  const auto aboveThreshold = [&](int32_t x, int32_t y) { return channel.at(x, y) > flood.threshold; };
  // The comparison is strict: a pixel equal to the threshold stays out of the region.
  if (!seedFill(mask, flood.seed.x, flood.seed.y, aboveThreshold)) return std::nullopt;
  const BitmaskInfo info = getBitmaskInfo(mask, channel);
  // A region at the edge may go on beyond the channel, so its area and centroid would be those of
  // a fragment.
  if (info.touchingEdge) return std::nullopt;
  // Spreading has to come before choking: in the other order, thin parts of the region would
  // vanish instead of notches being filled.
  return PupilRegion{chokeBitmask(spreadBitmask(mask, false), false), info, flood};
}

std::optional<BitmapRect> closestConnectedComponent(const Bitmap& channel, int32_t threshold) {
  const vec2 middle{float(channel.width) / 2, float(channel.height) / 2};
  std::optional<BitmapRect> closest;
  float least = INFINITY;
  forEachComponent(computeThresholdedBitmask(channel, threshold), [&](const Bitmask& region, const BitmapRect& r) {
    const float distance = squaredDistance(toVector(bitmaskCentroidUsingBoundingRect(region, r)), middle);
    // Of two regions at the same distance, the one visited first stays.
    if (distance < least) least = distance, closest = r;
  });
  return closest;
}

}  // namespace VL::RedEye::PointEngine
