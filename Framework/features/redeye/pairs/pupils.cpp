#include "redeye/pairs/pupils.h"

#include "redeye/bitmap/percentile.h"
#include "redeye/pairs/close-up.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {
namespace {

// Overexposed pupils may be as pale as skin, and something else in the eye redder. But a healthy one is black, and its
// catch-light smaller than a red pupil. The white of an eye isn't round, and paler than skin.
bool shinesLike(const RedDisc& red, const Bitmap& eye) {
  constexpr int kCovered = 3;  // so many directions may show a lid or a catch-light
  constexpr int kFar = 16;     // as the face's points may be
  constexpr double kBrighter = 1.5, kLeastStep = 10, kPaler = 0.3;
  std::vector<double> tints;
  forEachPixel(eye, [&](int32_t x, int32_t y) { tints.push_back(tintOf(eye.pixel(x, y)[0], eye.pixel(x, y)[1])); });
  const double palest = percentile(tints, 0.5) + kPaler;
  const auto isDiscAt = [&](LXPoint center) {
    int seen = 0;
    for (const LXPoint& way : allWays()) {
      const auto at = [&](double distance) {
        const LXPoint p = center + way * distance;
        return eye.pixel(roundToInt(p.x), roundToInt(p.y));
      };
      const uint8_t *inside = at(0.6 * red.radius), *outside = at(1.2 * red.radius + 0.9);
      seen += inside[0] > kBrighter * outside[0] + kLeastStep && tintOf(inside[0], inside[1]) < palest;
    }
    return seen >= kDirections - kCovered;
  };
  for (int y = -kFar; y <= kFar; y++)
    for (int x = -kFar; x <= kFar; x++)
      if (std::hypot(x, y) <= kFar && isDiscAt(kMiddle + LXPoint{double(x), double(y)})) return true;
  return false;
}

// By its own colour and edge, by its light, and by where it lies: no lid opens as far as the corners of an eye lie
// apart. The weights are those that part painted red pupils best from healthy eyes and from red marks beside them.
double likelihoodOfPupil(const RedDisc& disc, double certainty, LXPoint across) {
  constexpr double kSurest = 8;
  const LXPoint off = disc.center - kMiddle;
  const double along = dot(off, across), up = HullEngine::cross(across, off);
  return 7 + std::min(certainty, kSurest) + (9.6 - 4.6 * disc.glow) * disc.glow - 0.34 * up * up -
         0.07 * along * along - (disc.mayReflect ? 6.7 : 0);
}
double likelihoodOfPupil(const RedDisc& disc, LXPoint across) {
  return likelihoodOfPupil(disc, disc.evenIfPurple, across);
}

constexpr double kReach = 10;   // how far from its middle an eye may have its pupil
constexpr double kCopper = 40;  // how much likelier a pupil must be that is as orange as an iris

bool standsOut(const RedDisc& disc) { return disc.evenIfPurple > 1; }
bool isLikely(const RedDisc& disc, LXPoint across) {
  return likelihoodOfPupil(disc, across) > 1 + kCopper * disc.copper;
}

// No light makes one healthy eye red and leaves the other one black.
bool isFarLikelier(const RedDisc& disc, const RedDisc& other, LXPoint across) {
  constexpr double kFar = 12;
  return likelihoodOfPupil(disc, across) - likelihoodOfPupil(other, across) > kFar;
}

// Flashes make some pupils purple, and one of two may be hardly so.
bool hasColorOf(const RedDisc& purple, const RedDisc& red) {
  constexpr double kMostApart = 0.5;  // in logarithms
  const auto bluenessOf = [](const MeanColor& c) { return levelOf(c.blue) - levelOf(c.red); };
  return std::abs(bluenessOf(purple.color) - bluenessOf(red.color)) < kMostApart;
}

size_t surerOf(const std::array<RedDisc, 2>& discs) { return discs[0].certainty > discs[1].certainty ? 0 : 1; }

}  // namespace

RedDisc redDiscOf(const Change& change, const Bitmap& eye) {
  return redDiscNear(eye, change.center, change.radius / 2 + 1);
}

std::array<RedDisc, 2> redDiscsOf(const Eyes& eyes, const std::array<Change, 2>& changes,
                                  const std::array<double, 2>& confirmations) {
  std::array<RedDisc, 2> discs;
  for (const size_t side : {0, 1}) {
    if (!*eyes[side]) continue;
    discs[side] = redDiscNear(*eyes[side], kMiddle, kReach);
    const Change& change = changes[side];
    if (!change) continue;
    RedDisc found = redDiscOf(change, *eyes[side]);
    if (!isEdgeOfLid(change.pixels))
      for (double* certainty : {&found.certainty, &found.evenIfPurple}) *certainty += confirmations[side];
    if (found.certainty > discs[side].certainty) discs[side] = found;
  }
  return discs;
}

std::array<bool, 2> redPupilsOf(const Eyes& eyes, const std::array<RedDisc, 2>& discs, LXPoint across) {
  constexpr double kAlone = 2, kBlack = 0.3, kHealthy = -4;  // a red pupil beside a healthy one
  constexpr double kDoubt = 20, kHardlyBlack = 0.4;
  const size_t surer = surerOf(discs), other = 1 - surer;
  std::array<double, 2> likelihoods;
  likelihoods[surer] = likelihoodOfPupil(discs[surer], discs[surer].certainty, across);
  likelihoods[other] = likelihoodOfPupil(discs[other], discs[other].evenIfPurple, across);
  if (likelihoods[surer] <= 0) return {};
  const bool isPurple = discs[other].certainty < discs[other].evenIfPurple;
  const bool mayBeRed = !isPurple || (discs[surer].certainty >= kAlone && hasColorOf(discs[other], discs[surer]));
  const auto blackness = [&] { return blacknessNear(*eyes[other], kMiddle, kReach); };
  const bool mayReflect = discs[0].mayReflect && discs[1].mayReflect;
  if (!mayReflect && mayBeRed && likelihoods[other] > 0 && likelihoods[other] > kDoubt * (blackness() - kHardlyBlack)) {
    // Copper and amber ones may have hardly less red than pupils in a flash.
    const bool areIrises = likelihoods[0] + likelihoods[1] < kCopper * (discs[0].copper + discs[1].copper);
    return {!areIrises, !areIrises};
  }
  // Where the red one lies beyond the lids the face's points are far off, and the other may be out of sight.
  if (discs[surer].mayReflect || discs[surer].certainty < kAlone || likelihoods[other] >= kHealthy) return {};
  const bool isHealthy = !*eyes[other] || (blackness() > kBlack && !shinesLike(discs[surer], *eyes[other]));
  return {isHealthy && surer == 0, isHealthy && surer == 1};
}

bool isRedPupil(const RedDisc& disc, const RedDisc& other, LXPoint across) {
  return (standsOut(disc) || isFarLikelier(disc, other, across)) && isLikely(disc, across);
}

bool mayBeRedPupil(const RedDisc& disc, LXPoint across) {
  constexpr double kLeast = -4.5;
  return likelihoodOfPupil(disc, across) > kLeast;
}

bool isOneOfTwoRedPupils(const RedDisc& disc, const Bitmap& eye, const RedDisc& other, bool isOtherFound,
                         LXPoint across) {
  constexpr double kLeast = -1.7, kHardlyBlack = 0.4;
  if (disc.evenIfPurple <= kLeast || !mayBeRedPupil(disc, across)) return false;
  const bool wasOtherRepaired = !other.isIris && isFarLikelier(disc, other, across);
  const bool isOtherRed = standsOut(other) && isLikely(other, across);
  return (isOtherFound || wasOtherRepaired || isOtherRed) && blacknessNear(eye, kMiddle, kReach) <= kHardlyBlack;
}

bool isLitPupil(const RedDisc& disc, const Bitmap& eye, double distance) {
  // The weights are those that part red pupils from what lies where healthy eyes are pointed at best.
  constexpr double kSurest = 2, kLeast = -5.8;
  constexpr double kReddestReflection = 0.78;  // green as a part of red
  if (disc.color.green > kReddestReflection * disc.color.red) return false;
  return 1.5 * std::min(disc.evenIfPurple, kSurest) + 5 * std::min(disc.glow, 0.0) - 10 * disc.copper -
             10 * blacknessNear(eye, kMiddle, kReach) - 0.3 * distance >
         kLeast;
}

bool isWholePupil(const Points& pupil, const RedDisc& disc, const Bitmap& eye) {
  constexpr size_t kLeastArea = 12, kWide = 24;
  constexpr double kSure = 1.5, kMostRed = 0.03;
  const bool isSure = disc.evenIfPurple >= kSure;
  if (isSure && pupil.size() >= std::max(kWide, disc.pupil.size())) return true;
  if (!isSure && pupil.size() < kLeastArea) return false;
  return redBeside(pupil, eye) <= kMostRed;
}

}  // namespace VL::RedEye::Pairs
