#include "redeye/pairs/pupils.h"

#include "redeye/pairs/close-up.h"

namespace VL::RedEye::Pairs {
namespace {

constexpr double kLeastOfOne = 2.6;

// Above 0 for hardly any healthy eye. No lid opens as far as the corners of an eye lie apart.
double likelihoodOf(const RedDisc& disc, LXPoint across) {
  const LXPoint off = disc.center - kMiddle;
  const double along = dot(off, across), up = HullEngine::cross(across, off);
  return disc.certainty - 0.075 * up * up - 0.015 * along * along;
}

}  // namespace

RedDisc pupilOf(const Bitmap& eye) {
  constexpr double kReach = 10;
  return eye ? redDiscNear(eye, kMiddle, kReach) : RedDisc{};
}

std::array<bool, 2> redPupilsOf(const std::array<RedDisc, 2>& discs, LXPoint across) {
  constexpr double kLeastOfTwo = 1;
  constexpr double kMayBeRed = -0.5, kHealthy = -1.5;
  const double left = likelihoodOf(discs[0], across), right = likelihoodOf(discs[1], across);
  const auto [other, surer] = std::minmax(left, right);
  if (other > kMayBeRed) return left + right > kLeastOfTwo ? std::array{true, true} : std::array{false, false};
  if (surer < kLeastOfOne || other > kHealthy) return {};
  return {left > right, right > left};
}

bool isRedPupil(const RedDisc& disc, LXPoint across) { return likelihoodOf(disc, across) > kLeastOfOne; }

bool covers(const Change& change, const RedDisc& disc) {
  constexpr double kMostLeft = 0.25, kMostBeside = 0.25;  // of the pixels of the pupil, and of those that are changed
  constexpr double kRim = 2.5;                            // in pixels
  const auto isLeft = [&](LXPoint p) { return std::ranges::find(change.left, p) != change.left.end(); };
  const auto isBeside = [&](LXPoint p) {
    return std::ranges::none_of(disc.pupil, [&](LXPoint q) { return length(p - q) <= kRim; });
  };
  return change && double(std::ranges::count_if(disc.pupil, isLeft)) <= kMostLeft * double(disc.pupil.size()) &&
         double(std::ranges::count_if(change.pixels, isBeside)) <= kMostBeside * double(change.pixels.size());
}

}  // namespace VL::RedEye::Pairs
