/*
 * Finds local maxima in a channel and picks one of them as a starting point, either the nearest or
 * the one that rises most above its surroundings. Both picks begin with localMaxima(); only the
 * second goes on to measure a floor, and only for four candidates, since that takes eleven scans
 * around each.
 */
#include "redeye/point-engine/face/peaks.h"

#include "redeye/bitmap/best-few.h"
#include "redeye/point-engine/geometry.h"

namespace VL::RedEye::PointEngine {
namespace {

constexpr int32_t kPeakWindow = 11;

int32_t minimumAround(const Bitmap& plane, IPoint p, int32_t radius) {
  const BitmapRect r = intersectBitmapRects(
      makeBitmapRect(p.x - radius, p.y - radius, p.x + radius + 1, p.y + radius + 1), plane.bounds());
  uint8_t least = 255;
  for (int32_t y = r.minrow; y < r.maxrow; y++)
    for (int32_t x = r.mincol; x < r.maxcol; x++) least = std::min(least, plane.at(x, y));
  return least;
}

// The minimum of ever larger squares falls steeply at the spot's edge; the floor is where it then levels off.
int32_t floorAround(const Bitmap& luma, IPoint peak) {
  std::array<int32_t, 11> least{};
  for (size_t r = 0; r < least.size(); r++) least[r] = minimumAround(luma, peak, int32_t(r));
  const auto dropTo = [&](size_t r) { return least[r - 1] - least[r]; };
  // Starts at the steepest drop, then goes outwards while the next drop is at least a twentieth of
  // the current minimum. Minima of 200, 198, 190, 120, 70, 60, 58 drop most at radius 3, move on
  // to 4 and 5, and stop there as 2 is less than 3: the floor is 60.
  size_t radius = 1;
  for (size_t r = 2; r < least.size(); r++)
    if (dropTo(r) > dropTo(radius)) radius = r;
  while (radius < 9 && 20 * dropTo(radius + 1) >= least[radius]) radius++;
  return least[radius];
}

}  // namespace

// Equal neighbours all count, so a flat area, even a black one, comes out as a whole plateau.
Bitmask localMaxima(const Bitmap& channel, int32_t window) {
  Bitmap most = copyOfBitmap(channel);
  applyMaxFilter8(most, window);
  Bitmask maxima(most.width, most.height);
  for (int32_t y = 0; y < most.height; y++)
    for (int32_t x = 0; x < most.width; x++)
      if (channel.at(x, y) == most.at(x, y)) maxima.set(x, y);
  return maxima;
}

// The centroid of a bent or hollow region may lie outside it, hence the search for the closest set
// pixel.
IPoint centralPixel(const Bitmask& region, const BitmapRect& around) {
  return closestSetBitInBitmaskUsingBoundingRect(region, around, bitmaskCentroidUsingBoundingRect(region, around))
      .value_or(IPoint{around.mincol, around.minrow});
}

Peak nearestPeak(const Bitmap& channel, IPoint point) {
  Peak nearest;
  // Also limits the reach: in a plane of 40 x 40, a maximum must be less than 40 pixels away.
  float least = float(channel.width) * float(channel.height);
  localMaxima(channel, kPeakWindow).forEachSetBit(channel.bounds(), [&](int32_t x, int32_t y) {
    const float distance = squaredDistance(toVector(IPoint{x, y}), toVector(point));
    if (channel.at(x, y) && distance < least) least = distance, nearest = {{x, y}, channel.at(x, y)};
  });
  return nearest;
}

std::optional<Peak> mostIsolatedPeak(const Bitmap& luma, IPoint point) {
  struct Spot {
    IPoint at;
    float distance, score;
  };
  BestFew<Spot, 4, Largest<&Spot::score>> spots;
  localMaxima(luma, kPeakWindow).forEachSetBit(insetBitmapRect(luma.bounds(), 1, 1), [&](int32_t x, int32_t y) {
    const float distance = distanceBetween(toVector(IPoint{x, y}), toVector(point));
    spots.insert({{x, y}, distance, luma.at(x, y) / std::max(distance, 1.f)});
  });

  std::optional<Peak> best;
  float bestScore = -INFINITY;
  for (const Spot& spot : spots) {
    const Peak peak{spot.at, luma.at(spot.at.x, spot.at.y), floorAround(luma, spot.at)};
    // Each pixel of distance costs 0.05. A peak of 240 over a floor of 60, 10 pixels away, scores
    // 3.5; one of 250 over 200, 2 pixels away, only 1.15.
    const float score = float(double(peak.value) / std::max(peak.floor, 1) - 0.05 * spot.distance);
    if (score > bestScore) bestScore = score, best = peak;
  }
  return best;
}

}  // namespace VL::RedEye::PointEngine
