#include "redeye/pairs/pupils.h"

namespace VL::RedEye::Pairs {
namespace {

// Two pupils are about as bright and as red in one flash. What is reddest in a healthy eye is neither.
bool isDuller(const MeanColor& healthy, const MeanColor& red) {
  const auto more = [](double a, double b) { return (a + 10) / (b + 10); };
  const double brightness = more(healthy.red, red.red), green = more(healthy.green, red.green);
  return brightness < 0.7 && green > 1.2 * brightness;
}

}  // namespace

Change changeBetween(const Bitmap& before, const Bitmap& after) {
  if (!before || !after) return {};
  constexpr int kVisible = 12, kLeastPixels = 8, kHardlyRed = 10;
  const auto redness = [](const uint8_t* p) { return p[0] - std::max(p[1], p[2]); };
  Change change;
  for (int32_t y = 0; y < before.height; y++)
    for (int32_t x = 0; x < before.width; x++) {
      const uint8_t *a = before.pixel(x, y), *b = after.pixel(x, y);
      const int difference = std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
      if (difference > kVisible && redness(b) <= std::max(redness(a) / 2, kHardlyRed))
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
  return within(disc.radius) > 0.65 * area &&
         double(change.pixels.size()) - within(1.3 * disc.radius + 2) < 0.15 * area;
}

std::array<bool, 2> redPupilsOf(const std::array<RedDisc, 2>& discs) {
  constexpr double kBoth = 1, kAlone = 3, kHealthy = -1.5;
  const size_t redder = discs[0].certainty > discs[1].certainty ? 0 : 1;
  const RedDisc &red = discs[redder], &other = discs[1 - redder];
  if (other.certainty > kBoth) {
    const bool areRed = !red.isPale || !other.isPale;
    return {areRed, areRed};
  }
  if (red.isPale || red.certainty < kAlone || other.certainty > kHealthy || !isDuller(other.color, red.color))
    return {};
  return {redder == 0, redder == 1};
}

bool isWhitePupil(const Change& change, const Bitmap& eye) {
  constexpr double kLeastArea = 30, kLeastBrightness = 200, kMostUneven = 1.05;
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
