#include "redeye/pairs/pupils.h"

namespace VL::RedEye::Pairs {

Change changeBetween(const Bitmap& before, const Bitmap& after) {
  if (!before || !after) return {};
  constexpr int kVisible = 12, kLeastPixels = 8;
  Change change;
  for (int32_t y = 0; y < before.height; y++)
    for (int32_t x = 0; x < before.width; x++) {
      const uint8_t *a = before.pixel(x, y), *b = after.pixel(x, y);
      if (std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])}) > kVisible)
        change.pixels.push_back({double(x), double(y)});
    }
  if (change.pixels.size() < kLeastPixels) return {};
  change.center = HullEngine::meanOf(change.pixels);
  change.radius = std::sqrt(double(change.pixels.size()) / kPi);
  return change;
}

bool covers(const Change& change, const RedDisc& disc) {
  const auto within = [&](double radius) {
    return double(std::ranges::count_if(change.pixels, [&](LXPoint p) { return length(p - disc.center) <= radius; }));
  };
  const double area = kPi * disc.radius * disc.radius;
  return within(disc.radius) > 0.55 * area &&
         double(change.pixels.size()) - within(1.3 * disc.radius + 2) < 0.15 * area;
}

std::array<bool, 2> redPupilsOf(const std::array<RedDisc, 2>& discs) {
  constexpr double kBoth = 0.5, kAlone = 3, kHealthy = -1.5;
  const double a = discs[0].certainty, b = discs[1].certainty;
  if (std::min(a, b) > kBoth) return {true, true};
  if (std::max(a, b) < kAlone || std::min(a, b) > kHealthy) return {};
  return {a > b, b > a};
}

bool isWhitePupil(const Change& change, const Bitmap& eye) {
  constexpr double kLeastArea = 30, kLeastBrightness = 150, kMostUneven = 1.07;
  const auto lumaAt = [&](LXPoint p) {
    const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
    return lumaOf(c[0], c[1], c[2]);
  };
  const double brightest = lumaAt(*std::ranges::max_element(change.pixels, {}, lumaAt));
  std::vector<LXPoint> bright;
  std::ranges::copy_if(change.pixels, std::back_inserter(bright),
                       [&](LXPoint p) { return lumaAt(p) > 0.65 * brightest; });
  const double area = double(bright.size());
  if (area < kLeastArea || brightest < kLeastBrightness) return false;
  const LXPoint center = HullEngine::meanOf(bright);
  double moment = 0;
  for (const LXPoint& p : bright) moment += dot(p - center, p - center);
  return moment < kMostUneven * area * area / (2 * kPi);  // that of a disc
}

}  // namespace VL::RedEye::Pairs
