/*
 * Measures how far a spot extends by walking outward from a point inside it until the values come
 * close to the extreme of that walk. castRays sizes the fan by the reach of the core and gives
 * each ray a step count; pixelsOfRays turns the counts into a mask. Both need the same plane,
 * because the bounds are tested only while sampling.
 */
#include "redeye/point-engine/rays.h"

#include "redeye/bitmap/lookup.h"

namespace VL::RedEye::PointEngine {
namespace {

float reachFrom(const Bitmask& mask, IPoint start) {
  float most = 0;
  mask.forEachSetBit(mask.bounds(), [&](int32_t x, int32_t y) {
    most = std::max(most, squaredDistance(toVector(IPoint{x, y}), toVector(start)));
  });
  return std::sqrt(most);
}

void sampleRay(const Bitmap& plane, const Ray& ray, int32_t length, std::vector<int32_t>& samples) {
  samples.clear();
  for (int32_t i = 0; i < length; i++) {
    const vec2 p = ray.at(i);
    if (!bilinearLookupTest(plane, p.x, p.y)) break;
    samples.push_back(bilinearLookup(plane, p.x, p.y));
  }
}

}  // namespace

std::vector<Ray> castRays(const Bitmap& plane, const Bitmask& core, vec2 start, Surroundings surroundings) {
  // A reach of 4 gives 50 rays, about two per pixel of the circle at that distance, with up to 10
  // samples each. A reach of 0 leaves no samples, and so no steps.
  const float reach = reachFrom(core, nearestPixel(start));
  const int32_t count = std::max(6, roundToInt(4 * std::numbers::pi * reach)), longest = roundToInt(2.5f * reach);
  const int32_t first = bilinearLookup(plane, start.x, start.y),
                outward = surroundings == Surroundings::Brighter ? 1 : -1;
  const auto liesWithin = [&](int32_t a, int32_t b) { return outward * a < outward * b; };

  std::vector<Ray> rays;
  std::vector<int32_t> samples;
  int32_t length = longest;
  for (int32_t k = 0; k < count; k++) {
    Ray& ray = rays.emplace_back(Ray{start, direction(k, count), first, start});
    sampleRay(plane, ray, length, samples);
    const auto extreme = std::ranges::max_element(samples, liesWithin);
    // Such a ray keeps 0 steps, and the length for the next one stays as it was.
    if (samples.empty() || *extreme == first) continue;
    ray.extreme = *extreme;
    ray.extremeAt = ray.at(int32_t(extreme - samples.begin()));

    // The level is 95% of the extreme and 5% of the opposite end, rounded. For 200 and 100 it is
    // 3910 / 20 = 195. For 200 and 195 it would be 200, which no sample exceeds, so it moves to
    // 199 and the search below is sure to succeed.
    int32_t level = (19 * ray.extreme + std::ranges::min(samples, liesWithin) + 10) / 20;
    if (level == ray.extreme) level -= outward;
    const auto last =
        int32_t(std::ranges::find_if(samples, [&](int32_t v) { return liesWithin(level, v); }) - samples.begin());
    ray.steps = last + 1;
    // An outline changes gradually, so the next ray need not look much further.
    length = std::min(std::max(roundToInt(1.5 * last), last + 2), longest);
  }
  return rays;
}

Bitmask pixelsOfRays(const Bitmap& plane, const std::vector<Ray>& rays) {
  Bitmask mask(plane.width, plane.height);
  for (const Ray& ray : rays)
    for (int32_t i = 0; i < ray.steps; i++) {
      const IPoint p = nearestPixel(ray.at(i));
      mask.set(p.x, p.y);
    }
  return mask;
}

}  // namespace VL::RedEye::PointEngine
