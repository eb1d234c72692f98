#include "redeye/pairs/iris.h"

#include "redeye/bitmap/percentile.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {

bool isAroundBlackPupil(const Bitmap& eye, const Bitmap& plane, const RedDisc& disc) {
  constexpr double kMiddle = 0.5;               // of the disc, in radii
  constexpr double kWidth = 7;                  // from within the black pupil to the iris beyond it
  constexpr double kAsRed = 0.6, kDark = 0.55;  // catch-lights and the iris blur into the black
  constexpr int kCovered = 1;                   // of the ways across
  const Ways& ways = allWays();
  std::vector<uint8_t> excesses;
  for (const LXPoint& p : disc.pupil) excesses.push_back(plane.at(int32_t(p.x), int32_t(p.y)));
  const double least = kAsRed * percentile(excesses, 0.5);
  const auto irisToward = [&](LXPoint from, LXPoint way) {
    int brightest = 0;
    for (double distance = 1; distance <= kWidth; distance += 0.5) {
      const int32_t x = roundToInt(from.x + way.x * distance), y = roundToInt(from.y + way.y * distance);
      if (plane.bounds().contains(x, y) && plane.at(x, y) >= least)
        brightest = std::max<int>(brightest, eye.pixel(x, y)[0]);
    }
    return brightest;
  };
  const auto isBlackWithin = [&](LXPoint p) {
    std::array<int, kDirections / 2> across;
    for (size_t i = 0; i < across.size(); i++)
      across[i] = std::min(irisToward(p, ways[i]), irisToward(p, ways[i] * -1));
    std::ranges::sort(across);
    return eye.pixel(int32_t(p.x), int32_t(p.y))[0] < kDark * across[kCovered];
  };
  for (int32_t y = 0; y < eye.height; y++)
    for (int32_t x = 0; x < eye.width; x++) {
      const LXPoint p{double(x), double(y)};
      if (length(p - disc.center) <= kMiddle * disc.radius && plane.at(x, y) < least && isBlackWithin(p)) return true;
    }
  return false;
}

// A brown iris may have as much red beside its green as an overexposed pupil, but less red light. So that falls most
// where the pupil ends, and hardly where the iris does. Catch-lights are smaller, or no redder.
Points withoutIris(const Bitmap& eye, const Points& region) {
  constexpr int kRounds = 10;
  constexpr double kInside = 0.6;  // in radii; where a pupil is looked for first
  constexpr size_t kLeastArea = 18;
  constexpr double kRedder = 1.1, kLeastFall = 0.2, kRim = 0.5;
  constexpr double kFarRedder = 4, kLonger = 1.5;
  const auto at = [&](LXPoint p) { return eye.pixel(int32_t(p.x), int32_t(p.y)); };
  const auto step = [](const MeanColor& a, const MeanColor& b) {
    return std::hypot(levelOf(a.red) - levelOf(b.red), levelOf(a.green) - levelOf(b.green),
                      levelOf(a.blue) - levelOf(b.blue));
  };
  const auto redness = [](const MeanColor& c) { return c.red - std::max(c.green, c.blue); };
  const LXPoint middle = HullEngine::meanOf(region);
  const double inside = kInside * std::sqrt(double(region.size()) / kPi);
  Points pupil, iris;
  MeanColor color, around;
  for (int i = 0; i < kRounds; i++) {
    pupil.clear(), iris.clear();
    for (const LXPoint& p : region) {
      const MeanColor own{double(at(p)[0]), double(at(p)[1]), double(at(p)[2])};
      const bool isPupil = i == 0 ? length(p - middle) <= inside : step(own, color) <= step(own, around);
      (isPupil ? pupil : iris).push_back(p);
    }
    if (pupil.empty() || iris.empty()) return region;
    color = colorOf(pupil, eye), around = colorOf(iris, eye);
  }
  if (redness(color) < redness(around)) std::swap(pupil, iris), std::swap(color, around);
  const auto fall = [](const MeanColor& from, const MeanColor& to) { return levelOf(from.red) - levelOf(to.red); };
  const MeanColor beyond = colorOf(besideOf(region, eye), eye);
  const double end = fall(around, beyond);
  // Beyond the soft rim of a pupil lies a dark iris, and beyond an iris what is hardly ever darker.
  const bool isRim = end > 0 && redness(around) >= kFarRedder * std::max(redness(beyond), 1.0);
  // A flash from the side may light a part of a round pupil.
  const bool isLitPart = elongationOf(pupil) > kLonger * elongationOf(region);
  const bool isParted = pupil.size() >= kLeastArea && redness(color) > kRedder * redness(around) &&
                        fall(color, around) > kLeastFall + kRim * end && !isRim && !isLitPart;
  return isParted ? pupil : region;
}

}  // namespace VL::RedEye::Pairs
