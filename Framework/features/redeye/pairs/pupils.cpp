#include "redeye/pairs/pupils.h"

#include <numeric>

#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {
namespace {

// Overexposed pupils may be as pale as skin, and something else in the eye redder. But a healthy one is black, and its
// catch-light smaller than a red pupil. The white of an eye isn't round, and paler than skin.
bool shinesLike(const RedDisc& red, const Bitmap& eye) {
  constexpr int kDirections = 16, kCovered = 3;  // so many directions may show a lid or a catch-light
  constexpr int kFar = 16;                       // as the face's points may be
  constexpr double kBrighter = 1.5, kLeastStep = 10, kPaler = 0.3;
  std::vector<double> tints;
  forEachPixel(eye, [&](int32_t x, int32_t y) { tints.push_back(tintOf(eye.pixel(x, y)[0], eye.pixel(x, y)[1])); });
  const double palest = percentile(tints, 0.5) + kPaler;
  const auto isDiscAt = [&](LXPoint center) {
    int seen = 0;
    for (int i = 0; i < kDirections; i++) {
      const auto at = [&](double distance) {
        const LXPoint p = center + direction(2 * kPi * i / kDirections) * distance;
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

// How far pixels are spread about their middle: 1 for a disc, more for any other shape.
double spreadOf(const std::vector<LXPoint>& pixels) {
  const LXPoint center = HullEngine::meanOf(pixels);
  double moment = 0;
  for (const LXPoint& p : pixels) moment += dot(p - center, p - center);
  const double area = double(pixels.size());
  return moment / (area * area / (2 * kPi));
}

double lumaAt(const Bitmap& eye, LXPoint p) {
  const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
  return lumaOf(c[0], c[1], c[2]);
}

// Overexposed skin has lost its colour, and looks red wherever it lies in the shade.
bool isShadedSkin(const RedDisc& disc, const Change& change, const Bitmap& eye) {
  constexpr double kReddestSkin = 0.53, kLeastOverexposed = 0.3;  // green as a part of red; a part of what lies around
  constexpr double kAround = 1.3, kAroundEnd = 2.5;               // in radii
  constexpr int kNearlyMost = 3;
  if (disc.color.green <= kReddestSkin * disc.color.red) return false;
  int most = 0;
  std::vector<int> around;
  forEachPixel(eye, [&](int32_t x, int32_t y) { most = std::max<int>(most, eye.pixel(x, y)[0]); });
  forEachPixelInRing(eye, change.center, kAround * change.radius, kAroundEnd * change.radius,
                     [&](LXPoint, const uint8_t* c) { around.push_back(c[0]); });
  const auto overexposed = std::ranges::count_if(around, [&](int red) { return red >= most - kNearlyMost; });
  return double(overexposed) >= kLeastOverexposed * double(around.size());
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

constexpr double kReach = 10;   // how far from its middle an eye may have its pupil
constexpr double kCopper = 40;  // how much likelier a pupil must be that is as orange as an iris

// Flashes make some pupils purple, and one of two may be hardly so.
bool hasColorOf(const RedDisc& purple, const RedDisc& red) {
  constexpr double kMostApart = 0.5;  // in logarithms
  const auto bluenessOf = [](const MeanColor& c) { return levelOf(c.blue) - levelOf(c.red); };
  return std::abs(bluenessOf(purple.color) - bluenessOf(red.color)) < kMostApart;
}

size_t surerOf(const std::array<RedDisc, 2>& discs) { return discs[0].certainty > discs[1].certainty ? 0 : 1; }

RedDisc reddestDiscOf(const Change& change, const Bitmap& eye) {
  return redDiscNear(eye, change.center, change.radius / 2 + 1);
}

}  // namespace

Ref<VLImage> closeUpOf(const Ref<VLImage>& image, LXPoint eye, double scale) {
  const double half = kViewSize / 2.0;
  return image->imageByClampingToExtent()->imageByApplyingTransform(
      {scale, 0, 0, scale, half - eye.x * scale, half - eye.y * scale}, true);
}

void coverBeyond(const LXRect& photo, Bitmap& eye) {
  std::array<std::vector<uint8_t>, 3> seen;
  Points beyond;
  forEachPixel(eye, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    if (!liesIn(photo, p)) return beyond.push_back(p);
    for (size_t i = 0; i < 3; i++) seen[i].push_back(eye.pixel(x, y)[i]);
  });
  if (beyond.empty() || seen[0].empty()) return;
  std::array<uint8_t, 3> usual;
  for (size_t i = 0; i < 3; i++) usual[i] = uint8_t(percentile(seen[i], 0.5));
  for (const LXPoint& p : beyond) std::ranges::copy(usual, eye.pixel(int32_t(p.x), int32_t(p.y)));
}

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

bool isWholePupil(const Points& pupil, const RedDisc& disc, const Bitmap& eye) {
  constexpr size_t kLeastArea = 12, kWide = 24;
  constexpr double kSure = 1.5, kMostRed = 0.03;
  const bool isSure = disc.evenIfPurple >= kSure;
  if (isSure && pupil.size() >= std::max(kWide, disc.pupil.size())) return true;
  if (!isSure && pupil.size() < kLeastArea) return false;
  return redBeside(pupil, eye) <= kMostRed;
}

bool covers(const Change& change, const Points& pupil, double mostLeft) {
  const auto left =
      std::ranges::count_if(pupil, [&](LXPoint p) { return std::ranges::find(change.left, p) != change.left.end(); });
  return change && double(left) <= mostLeft * double(pupil.size());
}

std::array<RedDisc, 2> redDiscsOf(const Eyes& eyes, const std::array<Change, 2>& changes,
                                  const std::array<double, 2>& confirmations) {
  std::array<RedDisc, 2> discs;
  for (const size_t side : {0, 1}) {
    if (!*eyes[side]) continue;
    discs[side] = redDiscNear(*eyes[side], kMiddle, kReach);
    const Change& change = changes[side];
    if (!change) continue;
    RedDisc found = reddestDiscOf(change, *eyes[side]);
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
  constexpr double kLeastCertainty = 1, kLeast = 1, kFarLikelier = 12;
  const auto likelihoodOf = [&](const RedDisc& d) { return likelihoodOfPupil(d, d.evenIfPurple, across); };
  const double likelihood = likelihoodOf(disc);
  // No light makes one healthy eye red and leaves the other one black.
  const bool isOnlyRed = likelihood - likelihoodOf(other) > kFarLikelier;
  return (isOnlyRed || disc.evenIfPurple > kLeastCertainty) && likelihood > kLeast + kCopper * disc.copper;
}

bool mayBeRedPupil(const RedDisc& disc, LXPoint across) {
  constexpr double kLeast = -4.5;
  return likelihoodOfPupil(disc, disc.evenIfPurple, across) > kLeast;
}

bool isOneOfTwoRedPupils(const RedDisc& disc, const Bitmap& eye, const RedDisc& other, bool isOtherFound,
                         LXPoint across) {
  constexpr double kLeast = -1.7, kSure = 1, kFarLikelier = 12, kHardlyBlack = 0.4;
  if (disc.evenIfPurple <= kLeast || !mayBeRedPupil(disc, across)) return false;
  const auto likelihoodOf = [&](const RedDisc& d) { return likelihoodOfPupil(d, d.evenIfPurple, across); };
  const bool wasOtherRepaired = !other.isIris && likelihoodOf(disc) - likelihoodOf(other) > kFarLikelier;
  const bool isOtherRed = other.evenIfPurple > kSure && likelihoodOf(other) > 1 + kCopper * other.copper;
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

Points outlineAround(const Points& region, double margin) {
  constexpr int kCorners = 24;
  Points outline;
  for (int i = 0; i < kCorners; i++) {
    const LXPoint way = direction(2 * kPi * i / kCorners);
    const LXPoint farthest = *std::ranges::max_element(region, {}, [&](LXPoint p) { return dot(p, way); });
    outline.push_back(farthest + way * margin);
  }
  return outline;
}

bool isMeantRedPupil(const Change& change, const Bitmap& eye, double distance) {
  // The weights are those that part red pupils from what is found in healthy eyes best.
  constexpr double kUneven = 25, kPale = 5, kCopper = 20, kLeast = -7;
  const RedDisc disc = reddestDiscOf(change, eye);
  const double doubt =
      distance + kUneven * (spreadOf(change.pixels) - 1) + (disc.isPale ? kPale : 0) + kCopper * disc.copper;
  return disc.certainty - doubt > kLeast && !isShadedSkin(disc, change, eye);
}

bool isSurelyRed(const Change& change, const Bitmap& eye) { return reddestDiscOf(change, eye).certainty > 0; }

double greennessOf(const Change& change, const Bitmap& eye) {
  const MeanColor color = reddestDiscOf(change, eye).color;
  return color.green / std::max(color.red, 1.0);
}

bool isWhitePupil(const Change& change, const Bitmap& eye) {
  constexpr double kLeastArea = 30, kLeastBrightness = 200, kMostUneven = 1.06;
  const auto luma = [&](LXPoint p) { return lumaAt(eye, p); };
  const double brightest = luma(*std::ranges::max_element(change.pixels, {}, luma));
  std::vector<LXPoint> bright;
  std::ranges::copy_if(change.pixels, std::back_inserter(bright),
                       [&](LXPoint p) { return luma(p) > 0.65 * brightest; });
  if (double(bright.size()) < kLeastArea || brightest < kLeastBrightness) return false;
  return spreadOf(bright) < kMostUneven;
}

bool isMeantWhitePupil(const Change& change, const Bitmap& eye, double distance) {
  constexpr double kNearly = 0.9, kLeastEven = 0.27, kDark = 0.65;
  constexpr double kInside = 0.8, kAround = 1.1, kAroundEnd = 1.6;  // in radii
  constexpr int kDirections = 12, kLeastDark = 10;
  if (distance > change.radius || !isWhitePupil(change, eye)) return false;
  std::vector<double> changed, inside;
  for (const LXPoint& p : change.pixels) changed.push_back(lumaAt(eye, p));
  std::array<double, kDirections> darkest;  // of what lies around it, each way
  darkest.fill(HUGE_VAL);
  forEachPixelInRing(eye, change.center, 0, kInside * change.radius,
                     [&](LXPoint p, const uint8_t*) { inside.push_back(lumaAt(eye, p)); });
  forEachPixelInRing(eye, change.center, kAround * change.radius, kAroundEnd * change.radius,
                     [&](LXPoint p, const uint8_t*) {
                       const LXPoint way = p - change.center;
                       const double turn = std::atan2(way.y, way.x) / (2 * kPi) + 0.5;
                       double& least = darkest[size_t(int(turn * kDirections) % kDirections)];
                       least = std::min(least, lumaAt(eye, p));
                     });
  if (inside.empty()) return false;
  const double bright = kNearly * percentile(changed, 0.9), dark = kDark * percentile(inside, 0.5);
  const auto even = std::ranges::count_if(changed, [&](double luma) { return luma > bright; });
  return double(even) >= kLeastEven * double(changed.size()) &&
         std::ranges::count_if(darkest, [&](double luma) { return luma <= dark; }) >= kLeastDark;
}

double reachOfDarkAround(const Bitmap& eye, double radius) {
  constexpr int kDirections = 24;
  constexpr double kEdgeEnd = 2, kFace = 3;  // in radii
  std::vector<std::vector<double>> rays;     // from the spot's edge outward
  std::vector<double> darkest, face;
  for (int i = 0; i < kDirections; i++) {
    std::vector<double>& ray = rays.emplace_back();
    for (double distance = radius; distance < kMiddle.x; distance++) {
      const LXPoint p = kMiddle + direction(2 * kPi * i / kDirections) * distance;
      ray.push_back(lumaAt(eye, {p.x + 0.5, p.y + 0.5}));
      if (distance > kFace * radius) face.push_back(ray.back());
    }
    darkest.push_back(*std::min_element(ray.begin(), ray.begin() + ptrdiff_t((kEdgeEnd - 1) * radius)));
  }
  const double edge = (percentile(darkest, 0.3) + percentile(face, 0.5)) / 2;
  const auto isDark = [&](double luma) { return luma <= edge; };
  std::vector<double> reaches;
  for (const std::vector<double>& ray : rays) {
    const auto begin = std::find_if(ray.begin(), ray.begin() + ptrdiff_t(0.75 * radius), isDark);
    reaches.push_back(1 + double(std::find_if_not(begin, ray.end(), isDark) - ray.begin()) / radius);
  }
  // Lids and lashes lie on some sides.
  std::ranges::sort(reaches);
  return std::accumulate(reaches.begin() + kDirections / 4, reaches.end() - kDirections / 4, 0.0) / (kDirections / 2);
}

}  // namespace VL::RedEye::Pairs
