#include "redeye/pairs/red-disc.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/iris.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {
namespace {

MeanColor meanBetween(const Bitmap& eye, LXPoint center, double from, double to) {
  ColorSum sum;
  forEachPixelInRing(eye, center, from, to, [&](LXPoint, const uint8_t* c) { sum.add(c[0], c[1], c[2]); });
  return sum.mean();
}

// By how much red exceeds green, each beside what the whole picture has of it: skin of any brightness has none in any
// light. Above 0 and below 1 in nearly all pupils.
double excessOfRed(double red, double green, const MeanColor& usual) {
  constexpr double kGain = 150 / 255.0;
  return kGain * (red / std::max(usual.red, 1.0) - green / std::max(usual.green, 1.0));
}
Bitmap excessOfRed(const Bitmap& eye, const MeanColor& usual) {
  Bitmap plane = initBitmap(eye.width, eye.height);
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    const uint8_t* p = eye.pixel(x, y);
    plane.at(x, y) = clampToByte(roundToInt(255 * excessOfRed(p[0], p[1], usual)));
  });
  return plane;
}

constexpr double kMostRadius = 6.5, kIris = 9;  // no pupil is as wide as the first, and irises end about the second

struct Prominence {
  double inside = 0, outside = 0;  // means, from 0 to 1
  double step = 0;                 // how clearly the disc ends
};

Prominence prominenceAt(const Bitmap& plane, LXPoint center, double radius) {
  constexpr int kCovered = 4;  // so many directions may show a lid or a catch-light
  Prominence p;
  const Ways& ways = allWays();
  std::array<double, kDirections> steps;
  for (int i = 0; i < kDirections; i++) {
    const auto at = [&](double distance) {
      const LXPoint place = center + ways[size_t(i)] * distance;
      return bilinearLookup(plane, float(place.x), float(place.y)) / 255.0;
    };
    const double inside = (at(0.4 * radius) + at(0.8 * radius)) / 2, outside = at(1.2 * radius + 0.9);
    p.inside += inside / kDirections;
    p.outside += outside / kDirections;
    steps[size_t(i)] = inside - outside;
  }
  std::ranges::sort(steps);
  p.step = steps[kCovered] + steps[kDirections / 2] / 2;
  return p;
}

// The disc that has the most above the given level, and the least below it. Its edge is where the pupil's is, however
// soft that is, and whatever a catch-light hides.
void fitDisc(const Bitmap& plane, double edgeLevel, LXPoint& center, double& radius) {
  constexpr double kReach = 2.5, kLeastRadius = 1.5, kStep = 0.5;
  const LXPoint start = center;
  double most = -HUGE_VAL;
  for (double dy = -kReach; dy <= kReach; dy += kStep)
    for (double dx = -kReach; dx <= kReach; dx += kStep) {
      const LXPoint c = start + LXPoint{dx, dy};
      if (!plane.bounds().contains(roundToInt(c.x), roundToInt(c.y))) continue;  // where a disc may hold no pixels
      std::array<double, size_t((kMostRadius - kLeastRadius) / kStep) + 1>
          gains{};  // by the least radius that has them
      for (int32_t y = int32_t(c.y - kMostRadius); y <= int32_t(c.y + kMostRadius) + 1; y++)
        for (int32_t x = int32_t(c.x - kMostRadius); x <= int32_t(c.x + kMostRadius) + 1; x++) {
          const double beyond = std::max(length(LXPoint{double(x), double(y)} - c) - kLeastRadius, 0.0);
          const auto ring = size_t(std::ceil(beyond / kStep));
          if (ring < gains.size() && plane.bounds().contains(x, y)) gains[ring] += plane.at(x, y) / 255.0 - edgeLevel;
        }
      double sum = 0;
      for (size_t i = 0; i < gains.size(); i++)
        if (sum += gains[i]; sum > most) most = sum, center = c, radius = kLeastRadius + double(i) * kStep;
    }
}

// Adds what touches a pupil's pixels, one by the other, also beyond a catch-light, and answers the rest. What lies
// beyond lashes or an iris, which are dark, is a made-up lid or its rim; what lies beyond skin is its shade.
Points join(Points& pupil, Points others, const Bitmap& eye) {
  constexpr double kNeighbor = 1.5, kWidestGap = 6, kStep = 0.5, kCatchLight = 1.2;
  const auto at = [&](LXPoint p) { return eye.pixel(roundToInt(p.x), roundToInt(p.y)); };
  const auto isApart = [&](LXPoint a, LXPoint b) {
    const double distance = length(a - b);
    if (distance <= kNeighbor || distance > kWidestGap) return distance > kNeighbor;
    const double dark = 0.9 * std::min(at(a)[0], at(b)[0]);
    int mostGreen = 0;
    for (double way = kStep; way < distance; way += kStep) {
      const uint8_t* between = at(a + (b - a) * (way / distance));
      if (between[0] < dark) return true;
      mostGreen = std::max<int>(mostGreen, between[1]);
    }
    return mostGreen < kCatchLight * std::max(at(a)[1], at(b)[1]);
  };
  for (size_t i = 0; i < pupil.size(); i++) {
    const auto joined = std::ranges::partition(others, [&](LXPoint p) { return isApart(p, pupil[i]); });
    const Points found(joined.begin(), joined.end());
    others.erase(joined.begin(), joined.end());
    pupil.insert(pupil.end(), found.begin(), found.end());
  }
  return others;
}

// Lashes may part it from a red lid.
Points largestPart(Points region, const Bitmap& eye) {
  Points largest;
  while (region.size() > largest.size()) {
    Points part{region.back()};
    region.pop_back();
    region = join(part, std::move(region), eye);
    if (part.size() > largest.size()) largest = std::move(part);
  }
  return largest;
}

struct RedPixels {
  Points inside, beside;  // the disc
};
RedPixels redPixelsOf(const Bitmap& plane, double level, LXPoint center, double radius, double reach) {
  RedPixels red;
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    const double distance = length(p - center);
    if (distance <= reach && plane.at(x, y) >= level) (distance <= radius ? red.inside : red.beside).push_back(p);
  });
  return red;
}

// The plane without what is as red as the disc, but apart from it.
Bitmap withoutOtherRed(const Bitmap& eye, const Bitmap& plane, double level, LXPoint center, double radius) {
  constexpr double kReach = 11;  // no disc that is fitted here goes farther
  auto [pupil, others] = redPixelsOf(plane, level, center, radius, kReach);
  Bitmap without = copyOfBitmap(plane);
  for (const LXPoint& p : join(pupil, std::move(others), eye)) without.at(int32_t(p.x), int32_t(p.y)) = 0;
  return without;
}

double tintOf(const uint8_t* p) { return RedEye::tintOf(p[0], p[1]); }

// Of the pixels at such distances from a point, the one that so large a part of them lies below.
double tintBetween(const Bitmap& eye, LXPoint center, double near, double far, double part) {
  std::vector<double> tints;
  forEachPixelInRing(eye, center, near, far, [&](LXPoint, const uint8_t* c) { tints.push_back(tintOf(c)); });
  return tints.empty() ? 0 : percentile(tints, part);
}

// Halfway from a pupil's tint to that of what lies around it.
double edgeTint(const Bitmap& eye, LXPoint center, double tint) {
  return (tint + tintBetween(eye, center, kMostRadius, kIris, 0.25)) / 2;
}

// What is about as red as the reddest part of the disc, there and at its soft edge.
Points pixelsOfPupil(const Bitmap& eye, const Bitmap& plane, double beyond, const RedDisc& disc, double part) {
  constexpr double kEdge = 1.5;
  std::vector<uint8_t> samples;
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    if (length(LXPoint{double(x), double(y)} - disc.center) <= disc.radius) samples.push_back(plane.at(x, y));
  });
  const double red = percentile(samples, 1 - part);
  const double edgeLevel = std::min((red + 255 * beyond) / 2, red);
  auto [pupil, others] = redPixelsOf(plane, edgeLevel, disc.center, disc.radius, disc.radius + kEdge);
  join(pupil, std::move(others), eye);
  return pupil;
}

// Skin in the shade of a lid has an excess of red as well.
Points withoutSkin(const Bitmap& eye, const RedDisc& disc, Points pupil) {
  constexpr double kLeastStep = 0.07;
  const double reddest = tintBetween(eye, disc.center, 0, disc.radius, 0.1);
  const double edge = edgeTint(eye, disc.center, reddest);
  const auto isSkin = [&](LXPoint p) { return tintOf(eye.pixel(int32_t(p.x), int32_t(p.y))) > edge; };
  if (edge - reddest > kLeastStep && !std::ranges::all_of(pupil, isSkin)) std::erase_if(pupil, isSkin);
  return pupil;
}

// Lenses may throw red a little beside green. Every catch-light has a red side then, which is gone where the red plane
// is moved back, as far as the lids and lashes tell. A pupil stays as red.
bool isFringe(const Bitmap& eye, const MeanColor& usual, LXPoint center, double radius, double edgeLevel) {
  constexpr int32_t kFarthest = 2;
  constexpr double kMargin = 2, kMostLeft = 0.4;
  const auto sumAfter = [&](IPoint move, auto&& weigh) {
    double sum = 0;
    for (int32_t y = kFarthest; y < eye.height - kFarthest; y++)
      for (int32_t x = kFarthest; x < eye.width - kFarthest; x++)
        sum += weigh(length(LXPoint{double(x), double(y)} - center) <= radius + kMargin,
                     excessOfRed(eye.pixel(x + move.x, y + move.y)[0], eye.pixel(x, y)[1], usual));
    return sum;
  };
  const auto misfit = [](bool isInside, double excess) { return isInside ? 0 : std::abs(excess); };
  const auto redness = [&](bool isInside, double excess) { return isInside ? std::max(excess - edgeLevel, 0.0) : 0; };
  IPoint best{0, 0};
  double least = sumAfter(best, misfit);
  for (int32_t dy = -kFarthest; dy <= kFarthest; dy++)
    for (int32_t dx = -kFarthest; dx <= kFarthest; dx++)
      if (const double sum = sumAfter({dx, dy}, misfit); sum < least) least = sum, best = {dx, dy};
  return sumAfter(best, redness) < kMostLeft * sumAfter({0, 0}, redness);
}

// As reflections may be, which then have more red than green, too. Nearer to magenta than to red, in any light.
bool isPurple(const MeanColor& color, const MeanColor& usual) {
  const auto isNearMagenta = [](double red, double green, double blue) { return 2 * blue > red + green; };
  return isNearMagenta(color.red, color.green, color.blue) &&
         isNearMagenta(color.red / std::max(usual.red, 1.0), color.green / std::max(usual.green, 1.0),
                       color.blue / std::max(usual.blue, 1.0));
}

// In logarithms, so that no light changes it.
double orangenessOf(const MeanColor& color) { return levelOf(color.green) - levelOf(color.blue); }

// A flash from the side lights a part of the pupil, and the rest only gleams, in the same colour. That makes it
// rounder; a lid or an iris doesn't.
Points wholePupil(const Bitmap& eye, const RedDisc& disc, double tint) {
  constexpr double kReach = 10;
  // An iris may have nearly the colour of a pale pupil, but is darker than what is seen of its gleam.
  const double visible = std::max((disc.color.red - std::max(disc.color.green, disc.color.blue)) / 4, 15.0);
  const double edge = edgeTint(eye, disc.center, tint);
  Points whole = disc.pupil, others;
  forEachPixel(eye, [&](int32_t x, int32_t y) {
    const LXPoint p{double(x), double(y)};
    const uint8_t* c = eye.pixel(x, y);
    if (length(p - disc.center) <= kReach && c[0] - std::max(c[1], c[2]) > visible && tintOf(c) < edge &&
        std::ranges::find(whole, p) == whole.end())
      others.push_back(p);
  });
  join(whole, std::move(others), eye);
  const LXPoint middle = HullEngine::meanOf(whole);
  const bool isPupil = std::ranges::all_of(whole, [&](LXPoint p) { return length(p - middle) <= kMostRadius + 1; });
  const bool isRound = elongationOf(whole) <= elongationOf(disc.pupil);
  return isPupil && isRound && growsToOneSide(disc.pupil, whole) ? whole : disc.pupil;
}

}  // namespace

RedDisc redDiscNear(const Bitmap& eye, LXPoint place, double reach) {
  constexpr double kRadii[] = {1.8, 2.3, 2.8, 3.4, 4.1, 4.9, 5.8};
  const MeanColor usual = meanBetween(eye, place, 0, HUGE_VAL);
  const Bitmap plane = excessOfRed(eye, usual);

  struct Candidate {
    LXPoint center;
    double radius = 0, score = -HUGE_VAL;
    Prominence prominence;
  };
  std::vector<Candidate> candidates;  // the best radius at each place
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    const LXPoint center{double(x), double(y)};
    const double offset = length(center - place);
    if (offset > reach) return;
    Candidate& best = candidates.emplace_back();
    for (const double radius : kRadii) {
      const Prominence p = prominenceAt(plane, center, radius);
      const double score = p.step - 0.012 * offset + 0.024 * std::log(radius);
      if (score > best.score) best = {center, radius, score, p};
    }
  });
  if (candidates.empty()) return {};
  const Candidate best = *std::ranges::max_element(candidates, {}, &Candidate::score);
  double rival = -HUGE_VAL;  // the best one beside it
  for (const Candidate& c : candidates)
    if (length(c.center - best.center) > 1.5 * best.radius + 2) rival = std::max(rival, c.score);

  const auto between = [&](double near, double far) { return meanBetween(eye, best.center, near, far); };
  const double rim = 1.25 * best.radius + 1;
  const MeanColor color = between(0, 0.85 * best.radius), around = between(rim, rim + 2);
  const double glow = levelOf(color.red) - levelOf(usual.red);
  const double lightsGreen = RedEye::tintOf(usual.red, usual.green);
  // The weights are those that part painted red eyes from healthy ones best.
  double certainty = 18.67 * std::sqrt(best.prominence.inside) - 35.63 * best.prominence.outside - 3.22 * glow * glow -
                     2.03 * (levelOf(around.red) - levelOf(usual.red)) + 2.91 * lightsGreen - 4.97;
  if (std::isfinite(rival)) certainty -= 1.52 * rival / std::max(best.score, 0.02);
  if (isFringe(eye, usual, best.center, best.radius, (best.prominence.inside + best.prominence.outside) / 2))
    certainty = -HUGE_VAL;
  const double tint = tintBetween(eye, best.center, 0, 0.85 * best.radius, 0.5);
  RedDisc disc{best.center, best.radius, color, isPurple(color, usual) ? -HUGE_VAL : certainty, certainty, glow};
  if (glow < 0) disc.copper = std::max(orangenessOf(color) - orangenessOf(usual), 0.0);
  const double beyond = prominenceAt(plane, best.center, 6).outside;  // no pupil is as wide
  const double edgeLevel = (best.prominence.inside + beyond) / 2;
  fitDisc(withoutOtherRed(eye, plane, 255 * edgeLevel, best.center, best.radius), edgeLevel, disc.center, disc.radius);
  // In faces without colour only the tint itself counts.
  constexpr double kWidePupil = 4.3;
  const bool isPaleBesideSkin = tint - lightsGreen > -0.22;
  disc.isPale = isPaleBesideSkin || tint > -0.48;
  disc.mayReflect = isPaleBesideSkin || (disc.isPale && disc.radius < kWidePupil);
  disc.pupil = pixelsOfPupil(eye, plane, beyond, disc, 0.25);
  disc.brightest = withoutSkin(eye, disc, pixelsOfPupil(eye, plane, beyond, disc, 0.1));
  disc.whole = wholePupil(eye, disc, tint);
  disc.isIris = isAroundBlackPupil(eye, plane, disc);
  if (disc.isIris) disc.certainty = disc.evenIfPurple = -HUGE_VAL;
  disc.withIris = disc.pupil;
  for (Points* region : {&disc.whole, &disc.pupil, &disc.brightest})
    *region = largestPart(withoutIris(eye, *region), eye);
  return disc;
}

double blacknessNear(const Bitmap& eye, LXPoint place, double reach) {
  constexpr double kRadii[] = {2.3, 3, 4.1, 5.5, 7};           // with a dark iris, if there is one
  constexpr double kBlack = 2, kColorless = 0.15, kRed = 0.5;  // beside the whole eye, in logarithms
  const MeanColor usual = meanBetween(eye, place, 0, HUGE_VAL);
  const double usualTint = RedEye::tintOf(usual.red, usual.green);
  Bitmap plane = initBitmap(eye.width, eye.height);
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    const uint8_t* c = eye.pixel(x, y);
    const double dark = (levelOf(usual.red) - levelOf(c[0])) / kBlack;
    const double red = std::clamp((usualTint - tintOf(c) - kColorless) / (kRed - kColorless), 0.0, 1.0);
    plane.at(x, y) = clampToByte(roundToInt(255 * dark * (1 - red)));
  });
  double most = 0;
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    const LXPoint center{double(x), double(y)};
    if (length(center - place) > reach) return;
    for (const double radius : kRadii) most = std::max(most, prominenceAt(plane, center, radius).step);
  });
  return most;
}

}  // namespace VL::RedEye::Pairs
