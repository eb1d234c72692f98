/*
 * Locates the dip that a catch-light leaves in the redness, and fills it in place. The deepest of
 * the brightest pixels is where the rays start; their steps, joined up, form the hole to be
 * filled.
 */
#include "redeye/point-engine/reflection.h"

#include "redeye/point-engine/infill.h"
#include "redeye/point-engine/rays.h"

namespace VL::RedEye::PointEngine {
namespace {

// The hole that the reflection makes in the redness: from its deepest pixel out to where the red is back.
Bitmask cornealReflectionBitmask(const Bitmask& brightest, const Bitmap& redness) {
  const vec2 centroid = toVector(bitmaskCentroid(brightest));
  vec2 deepest = centroid;
  // Pairs compare by redness first and by distance from the centroid second. 256 is above any
  // byte, so the first pixel visited replaces it.
  std::pair<int32_t, float> least{256, 0};
  brightest.forEachSetBit(brightest.bounds(), [&](int32_t x, int32_t y) {
    const vec2 p = toVector(IPoint{x, y});
    if (const decltype(least) rank{redness.at(x, y), squaredDistance(p, centroid)}; rank < least)
      least = rank, deepest = p;
  });
  const Bitmask hole = pixelsOfRays(redness, castRays(redness, brightest, deepest, Surroundings::Brighter));
  return chokeBitmask(spreadBitmask3(hole, false), false);
}

}  // namespace

void removeCornealReflection(Bitmap& redness, const PupilRegion& pupil, const Bitmask& brightest) {
  if (bitmaskArea(brightest) > 0.6 * pupil.info.area) return;
  const Bitmask hole = cornealReflectionBitmask(brightest, redness);
  // Only the rectangles are compared, so a hole may pass this test without sharing a pixel with
  // the pupil.
  if (!intersectBitmapRects(bitmaskBoundingBitmapRect(hole), pupil.info.IR).empty())
    infillChannelWithBitmask(redness, hole);
}

}  // namespace VL::RedEye::PointEngine
