#include "redeye/pairs/pupils.h"

#include "redeye/pairs/close-up.h"

namespace VL::RedEye::Pairs {
namespace {

// The thresholds are log odds. Of the healthy faces to which these were fitted, none has more than 2.4 in one eye, and
// none more than -0.1 in both together.
constexpr double kRedByItself = 2.6, kRedTogether = 1;
constexpr double kRedIfPointedAt = 1;              // healthy eyes beside a plainly black pupil have 0.9 at most
constexpr double kMayBeRed = -0.5, kBlack = -1.5;  // thresholds for the less red eye

// Lowers the odds of discs off the eye's centre. Vertical distances cost more, as lids open less far than the corners
// of an eye lie apart.
double logOddsOf(const RedDisc& disc, LXPoint across) {
  // Weights of the squared distances in pixels, from the regression that gives the log odds.
  constexpr double kOfHeight = -0.075, kOfWidth = -0.015;
  const LXPoint off = disc.center - kMiddle;
  const double along = dot(off, across), up = HullEngine::cross(across, off);
  return disc.logOdds + kOfHeight * up * up + kOfWidth * along * along;
}

}  // namespace

RedDisc pupilOf(const Bitmap& eye) {
  constexpr double kReach = 10;
  return eye ? redDiscNear(eye, kMiddle, kReach) : RedDisc{};
}

std::array<bool, 2> redPupilsOf(const std::array<RedDisc, 2>& discs, LXPoint across, bool isPointedAt) {
  const double left = logOddsOf(discs[0], across), right = logOddsOf(discs[1], across);
  const auto [other, redder] = std::minmax(left, right);
  if (other > kMayBeRed && left + right > kRedTogether) return {true, true};
  if (other <= kBlack && redder >= (isPointedAt ? kRedIfPointedAt : kRedByItself)) return {left > right, right > left};
  return {};
}

bool isRedPupil(const RedDisc& disc, LXPoint across) { return logOddsOf(disc, across) > kRedByItself; }

bool covers(const Change& change, const RedDisc& disc) {
  // The largest shares of the pupil's pixels that are still red, and of the changed pixels that lie beside the pupil.
  constexpr double kMostLeft = 0.25, kMostBeside = 0.25;
  constexpr double kRim = 2.5;  // width of the pupil's soft rim in pixels
  const auto isLeft = [&](LXPoint p) { return std::ranges::find(change.left, p) != change.left.end(); };
  const auto isBeside = [&](LXPoint p) {
    return std::ranges::none_of(disc.pupil, [&](LXPoint q) { return length(p - q) <= kRim; });
  };
  return !change.pixels.empty() &&
         double(std::ranges::count_if(disc.pupil, isLeft)) <= kMostLeft * double(disc.pupil.size()) &&
         double(std::ranges::count_if(change.pixels, isBeside)) <= kMostBeside * double(change.pixels.size());
}

}  // namespace VL::RedEye::Pairs
