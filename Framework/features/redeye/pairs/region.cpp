/*
 * Reduces a region's pixels to a polygon around them or to their mean colour.
 */
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {

Points outlineAround(const Points& region, double margin) {
  constexpr int kCorners = 24;
  Points outline;
  for (int i = 0; i < kCorners; i++) {
    const LXPoint way = direction(2 * kPi * i / kCorners);
    // The region must hold at least one pixel, since the result is dereferenced. Directions may
    // share one farthest pixel.
    const LXPoint farthest = *std::ranges::max_element(region, {}, [&](LXPoint p) { return dot(p, way); });
    outline.push_back(farthest + way * margin);
  }
  return outline;
}

MeanColor colorOf(const Points& region, const Bitmap& eye) {
  ColorSum sum;
  for (const LXPoint& p : region) {
    const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
    sum.add(c[0], c[1], c[2]);
  }
  return sum.mean();
}

}  // namespace VL::RedEye::Pairs
