#include "redeye/pairs/change.h"

#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {

Change changeBetween(const Bitmap& before, const Bitmap& after) {
  if (!before || !after) return {};
  constexpr int kVisible = 12, kLeastPixels = 8, kHardlyRed = 10;
  const auto redness = [](const uint8_t* p) { return p[0] - std::max(p[1], p[2]); };
  Change change;
  forEachPixel(before, [&](int32_t x, int32_t y) {
    const uint8_t *a = before.pixel(x, y), *b = after.pixel(x, y);
    const int difference = std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
    const bool isLeft = redness(b) > std::max(redness(a) / 2, kHardlyRed);
    if (isLeft || difference > kVisible) (isLeft ? change.left : change.pixels).push_back({double(x), double(y)});
  });
  if (change.pixels.size() < kLeastPixels) return {};
  change.center = HullEngine::meanOf(change.pixels);
  change.radius = std::sqrt(double(change.pixels.size()) / kPi);
  return change;
}

Points redPartOf(const Change& change, const Bitmap& eye) {
  constexpr double kAround = 1.5, kAroundEnd = 2.5;  // in radii
  const auto tintAt = [&](LXPoint p) {
    const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
    return tintOf(c[0], c[1]);
  };
  std::vector<double> inside, around;
  for (const LXPoint& p : change.pixels) inside.push_back(tintAt(p));
  forEachPixelInRing(eye, change.center, kAround * change.radius, kAroundEnd * change.radius,
                     [&](LXPoint, const uint8_t* c) { around.push_back(tintOf(c[0], c[1])); });
  const double reddest = percentile(inside, 0.1);
  const double edge = around.empty() ? HUGE_VAL : std::max((reddest + percentile(around, 0.5)) / 2, reddest);
  Points red;
  std::ranges::copy_if(change.pixels, std::back_inserter(red), [&](LXPoint p) { return tintAt(p) <= edge; });
  return red;
}

Points withRedOf(const Change& change, const Points& pupil, const Bitmap& eye) {
  constexpr double kMostRadius = 6, kAsRed = 0.8;
  const double least = kAsRed * usualRednessOf(pupil, eye);
  const LXPoint center = HullEngine::meanOf(pupil);
  Points whole = pupil;
  for (const LXPoint& p : change.pixels)
    if (length(p - center) <= kMostRadius && rednessAt(eye, p) >= least && std::ranges::find(pupil, p) == pupil.end())
      whole.push_back(p);
  return elongationOf(whole) <= elongationOf(pupil) ? whole : pupil;
}

bool covers(const Change& change, const Points& pupil, double mostLeft) {
  const auto left =
      std::ranges::count_if(pupil, [&](LXPoint p) { return std::ranges::find(change.left, p) != change.left.end(); });
  return change && double(left) <= mostLeft * double(pupil.size());
}

}  // namespace VL::RedEye::Pairs
