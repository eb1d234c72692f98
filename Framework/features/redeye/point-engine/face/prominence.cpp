/*
 * Rates the local maxima of a channel by how far they rise over the valleys around them and how
 * near the eye they lie. gatherProminences() does so in two rounds: a quick look at two rings
 * picks four candidates, and a full scan of every radius then rates those afresh. Spots are in
 * buffer coordinates once prominenceOf() has made them, while the planes count from the corner of
 * the search area, so each return to a plane needs pointInArea(). Redness is searched in two
 * variants, whose results reddestProminence() merges; brightness needs one.
 */
#include "redeye/point-engine/face/prominence.h"

#include "redeye/bitmap/best-few.h"
#include "redeye/bitmap/seed-fill.h"
#include "redeye/point-engine/face/peaks.h"
#include "redeye/point-engine/geometry.h"
#include "redeye/point-engine/repair-sizes.h"

namespace VL::RedEye::PointEngine {
namespace {

using ProminenceHopper = BestFew<Prominence, 4, Largest<&Prominence::score>>;

int32_t maxWindowSize(const ProminenceSearch& search) { return truncateToInt(search.IOD * 0.15); }

// The lowest values around a spot, one for each direction in which there is one.
struct Valleys {
  // The extremes start the wrong way round so that the first value sets both; they mean nothing
  // while `count` is 0.
  int32_t count = 0, sum = 0, lowest = 255, highest = 0;

  void add(int32_t value) {
    count++, sum += value;
    lowest = std::min(lowest, value), highest = std::max(highest, value);
  }
};

// A quick look: two rings, at a pupil's rim and half way to it.
Valleys valleysOnRings(const Bitmap& channel, IPoint spot, int32_t repairSize) {
  Valleys valleys;
  for (int32_t i = 0; i < kRingDirections; i++) {
    const IPoint inner = ringPoint(spot, i, float(repairSize) / 4), outer = ringPoint(spot, i, float(repairSize) / 2);
    // Directions that leave the plane are skipped rather than counted as dark. The inner point
    // needs no test of its own, as it lies between the spot and the outer one.
    if (channel.bounds().contains(outer.x, outer.y))
      valleys.add(std::min(channel.at(inner.x, inner.y), channel.at(outer.x, outer.y)));
  }
  return valleys;
}

Valleys valleysWithin(const Bitmap& channel, IPoint spot, int32_t radius) {
  const uint8_t peak = channel.at(spot.x, spot.y);
  Valleys valleys;
  for (int32_t i = 0; i < kRingDirections; i++) {
    uint8_t least = peak;
    for (int32_t r = 1; r <= radius; r++)
      if (const IPoint p = ringPoint(spot, i, float(r)); channel.bounds().contains(p.x, p.y))
        least = std::min(least, channel.at(p.x, p.y));
    // A direction that never falls below the peak adds no valley, so it affects neither the mean
    // nor the unevenness.
    if (least < peak) valleys.add(least);
  }
  return valleys;
}

Prominence prominenceOf(const Bitmap& channel, IPoint spot, const Valleys& valleys, const ProminenceSearch& search) {
  const int32_t peak = channel.at(spot.x, spot.y);
  Prominence p{.at = pointFromArea(spot, search.area), .max = peak, .outside = peak};
  if (valleys.count) {
    p.outside = roundToInt(float(valleys.sum) / float(valleys.count));
    // Peaks up to 8 gain nothing from their height, and those from 16 count in full. A peak of 200
    // over valleys that average 80 and range from 60 to 110 gets 120 / 256 - 0.5 * 50 / 256, about
    // 0.37. The result can be negative.
    const float aboveNoise = std::clamp(float(peak - 8) / 8, 0.f, 1.f);
    const float unevenness = float(valleys.highest - valleys.lowest) / 256;  // a pupil stands free on all sides
    p.confidence = float(peak - p.outside) / 256 * aboveNoise - 0.5f * unevenness;
  }
  p.distance = std::trunc(distanceBetween(toVector(p.at), toVector(search.eye))) / search.IOD;
  const float limit = upperRepairDistanceFraction(search.IOD) * (0.5f * p.confidence + 1);
  // Full weight up to the limit, then a straight fall to 0 at 1.25 times the limit; at 1.1 times
  // it is 0.6. A confident spot has a wider limit.
  const float weight = p.distance < limit ? 1 : p.distance < 1.25f * limit ? 5 - 4 * p.distance / limit : 0;
  p.score = weight * p.confidence;
  return p;
}

ProminenceHopper gatherProminences(const Bitmap& channel, const ProminenceSearch& search) {
  Bitmask maxima = localMaxima(channel, maxWindowSize(search));
  // Black areas are plateaus too, and would otherwise yield candidates.
  maxima.forEachSetBit(maxima.bounds(), [&](int32_t x, int32_t y) { maxima.set(x, y, channel.at(x, y) != 0); });
  ProminenceHopper likely;
  forEachComponent(std::move(maxima), [&](const Bitmask& plateau, const BitmapRect& r) {
    const IPoint spot = centralPixel(plateau, r);
    likely.insert(prominenceOf(channel, spot, valleysOnRings(channel, spot, search.repairSize), search));
  });

  // Half the window, but at least 1, so that the scan looks at some pixels. An IOD of 110 gives a
  // window of 16 and a radius of 8.
  const int32_t radius = std::max(roundToInt(maxWindowSize(search) / 2.0), 1);
  ProminenceHopper vetted;
  for (const Prominence& p : likely) {
    const IPoint spot = pointInArea(p.at, search.area);
    vetted.insert(prominenceOf(channel, spot, valleysWithin(channel, spot, radius), search));
  }
  return vetted;
}

float squaredGap(const Prominence& a, const Prominence& b) { return squaredDistance(toVector(a.at), toVector(b.at)); }

const Prominence& nearestTo(const Prominence& other, const ProminenceHopper& hopper) {
  return *std::ranges::min_element(hopper, {}, [&](const Prominence& p) { return squaredGap(p, other); });
}

}  // namespace

// Plain redness locates the spot. If the strict redness shows the same spot more clearly, its values are used.
std::optional<Prominence> reddestProminence(const Planes& planes, const ProminenceSearch& search) {
  const ProminenceHopper plain = gatherProminences(computeChannel(planes, kRedness), search);
  if (plain.empty()) return std::nullopt;
  const ProminenceHopper strict = gatherProminences(computeStrictRedness(planes), search);
  if (strict.empty()) return plain[0];

  // The more confident list leads with its best spot, and the other supplies the spot nearest to
  // that. `spot` is from the plain list either way, though not necessarily its first.
  const bool strictLeads = plain[0].confidence <= strict[0].confidence;
  Prominence spot = strictLeads ? nearestTo(strict[0], plain) : plain[0];
  const Prominence& twin = strictLeads ? strict[0] : nearestTo(plain[0], strict);
  const auto window = float(maxWindowSize(search));
  // The two are the same spot only if less than half a window apart: under 8 pixels for a window
  // of 16.
  if (squaredGap(spot, twin) >= window * window / 4) return plain[0];
  // Position, distance and score remain those of the plain spot.
  if (twin.confidence > spot.confidence)
    spot.confidence = twin.confidence, spot.max = twin.max, spot.outside = twin.outside;
  return spot;
}

std::optional<Prominence> brightestProminence(const Planes& planes, const ProminenceSearch& search) {
  const ProminenceHopper spots = gatherProminences(planes.luma, search);
  return spots.empty() ? std::nullopt : std::optional(spots[0]);
}

}  // namespace VL::RedEye::PointEngine
