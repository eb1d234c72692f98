/*
 * Looks for a pupil near a given point by weighing each pixel's brightness against its squared
 * distance, while `snapToPupil` makes distance cheaper step by step.
 */
#include "redeye/point-engine/snapping.h"

#include "redeye/point-engine/geometry.h"

namespace VL::RedEye::PointEngine {
namespace {

// Returns the pixel with the highest value, less its squared distance times 2 to the power of -scale.
IPoint bestBargain(const Bitmap& channel, IPoint from, int32_t scale) {
  IPoint best = from;
  int32_t leastCost = -channel.at(from.x, from.y);
  for (int32_t y = 0; y < channel.height; y++)
    for (int32_t x = 0; x < channel.width; x++) {
      const int32_t squared = (x - from.x) * (x - from.x) + (y - from.y) * (y - from.y);
      // A move of 2 pixels has a squared distance of 4, which costs 16 levels at scale -2, 4 at
      // scale 0 and 1 at scale 2.
      const int32_t price = scale <= 0 ? squared << -scale : (squared + (1 << (scale - 1))) >> scale;
      if (const int32_t cost = price - channel.at(x, y); cost < leastCost) leastCost = cost, best = {x, y};
    }
  return best;
}

}  // namespace

IPoint snapToPupil(const Bitmap& channel, IPoint point) {
  point = {std::clamp(point.x, 0, channel.width - 1), std::clamp(point.y, 0, channel.height - 1)};
  const auto wayTo = [&](IPoint p) { return distanceBetween(toVector(p), toVector(point)); };
  IPoint snapped = bestBargain(channel, point, -2);
  for (int32_t scale = -1; scale <= 6; scale++) {
    const IPoint next = bestBargain(channel, point, scale);
    // Both ways are measured from the clamped point, so if the first search stays there, 4 * 0
    // lets no later move pass.
    if (wayTo(next) > 4 * wayTo(snapped)) break;
    snapped = next;
  }
  return snapped;
}

}  // namespace VL::RedEye::PointEngine
