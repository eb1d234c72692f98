#include "redeye/pairs/red-disc.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {
namespace {

MeanColor meanBetween(const Bitmap& eye, LXPoint center, double from, double to) {
  ColorSum sum;
  forEachPixelInRing(eye, center, from, to, [&](LXPoint, const uint8_t* c) { sum.add(c[0], c[1], c[2]); });
  return sum.mean();
}

// Green, or blue where that is clearly stronger: reflections of coated glasses are purple, and pupils pink at most.
double otherThanRed(const uint8_t* c) { return std::max<double>(c[1], 0.9 * c[2]); }

// By how much red exceeds the other channels, relative to the average colour of the image. So skin has no excess,
// whatever its brightness and the light. Nearly all pupils are above 0 and below 255.
Bitmap excessOfRed(const Bitmap& eye, const MeanColor& usual) {
  constexpr double kGain = 150;
  Bitmap plane = initBitmap(eye.width, eye.height);
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    const uint8_t* p = eye.pixel(x, y);
    plane.at(x, y) = clampToByte(
        roundToInt(kGain * (p[0] / std::max(usual.red, 1.0) - otherThanRed(p) / std::max(usual.green, 1.0))));
  });
  return plane;
}

constexpr double kMostRadius = 6.5;  // no pupil is as wide

constexpr int kDirections = 16;
const std::array<LXPoint, kDirections>& unitVectorsAround() {
  static const auto all = [] {
    std::array<LXPoint, kDirections> ways;
    for (int i = 0; i < kDirections; i++) ways[size_t(i)] = direction(2 * kPi * i / kDirections);
    return ways;
  }();
  return all;
}

struct Prominence {
  double inside = 0, outside = 0;  // average redness in the disc and around it, from 0 to 1
  double step = 0;                 // how clearly the disc ends
};

Prominence prominenceAt(const Bitmap& plane, LXPoint center, double radius) {
  constexpr int kCovered = 4;  // the number of directions in which a lid or a catch-light may cover the edge
  Prominence p;
  const auto& ways = unitVectorsAround();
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

// Fits the disc with the largest sum of samples, each less `edgeLevel`. So the disc ends where the pupil does, however
// soft that edge is, and even if a catch-light hides a part of it.
void fitDisc(const Bitmap& plane, double edgeLevel, LXPoint& center, double& radius) {
  constexpr double kReach = 2.5, kLeastRadius = 1.5, kStep = 0.5;
  const LXPoint start = center;
  double most = -HUGE_VAL;
  for (double dy = -kReach; dy <= kReach; dy += kStep)
    for (double dx = -kReach; dx <= kReach; dx += kStep) {
      const LXPoint c = start + LXPoint{dx, dy};
      if (!plane.bounds().contains(roundToInt(c.x), roundToInt(c.y))) continue;  // the disc might hold no pixels
      // For each radius, the sum of the samples that the disc gains over the radius before.
      std::array<double, size_t((kMostRadius - kLeastRadius) / kStep) + 1> gains{};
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

// Region growing: moves pixels near the pupil, or near others that were added, into the pupil. Returns the rest.
Points join(Points& pupil, Points others) {
  constexpr double kNeighbor = 4;  // reaches across the rim of glasses
  for (size_t i = 0; i < pupil.size(); i++) {
    const auto joined = std::ranges::partition(others, [&](LXPoint p) { return length(p - pupil[i]) > kNeighbor; });
    const Points found(joined.begin(), joined.end());
    others.erase(joined.begin(), joined.end());
    pupil.insert(pupil.end(), found.begin(), found.end());
  }
  return others;
}

struct RedPixels {
  Points inside, beside;  // red pixels in the disc, and around it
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

// Returns the plane without pixels that are as red as the disc but not connected to it.
Bitmap withoutOtherRed(const Bitmap& plane, double level, LXPoint center, double radius) {
  constexpr double kReach = 11;  // no disc that is fitted here goes farther
  auto [pupil, others] = redPixelsOf(plane, level, center, radius, kReach);
  Bitmap without = copyOfBitmap(plane);
  for (const LXPoint& p : join(pupil, std::move(others))) without.at(int32_t(p.x), int32_t(p.y)) = 0;
  return without;
}

// Returns the pupil's pixels: those in and around the disc that are about as red as its reddest part.
Points pixelsOfPupil(const Bitmap& plane, double beyond, const RedDisc& disc) {
  constexpr double kEdge = 1.5, kReddest = 0.25;
  std::vector<uint8_t> samples;
  forEachPixel(plane, [&](int32_t x, int32_t y) {
    if (length(LXPoint{double(x), double(y)} - disc.center) <= disc.radius) samples.push_back(plane.at(x, y));
  });
  const double red = percentile(samples, 1 - kReddest);
  const double edgeLevel = std::min((red + 255 * beyond) / 2, red);
  const auto pupilWithin = [&](double reach) {
    auto [pupil, others] = redPixelsOf(plane, edgeLevel, disc.center, disc.radius, reach);
    join(pupil, std::move(others));
    return pupil;
  };
  // The rim of glasses may divide a pupil, so that the disc is only a part of it. But red that spreads farther than any
  // pupil is that of a lid, for example: then only the disc and its soft edge count.
  const Points whole = pupilWithin(2 * kMostRadius);
  const LXPoint middle = HullEngine::meanOf(whole);
  const bool isPupil = std::ranges::all_of(whole, [&](LXPoint p) { return length(p - middle) <= kMostRadius; });
  return isPupil ? whole : pupilWithin(disc.radius + kEdge);
}

}  // namespace

RedDisc redDiscNear(const Bitmap& eye, LXPoint place, double reach) {
  constexpr double kMiddle = 0.45, kBlack = 0.7;
  constexpr size_t kLeastArea = 4;
  constexpr double kRadii[] = {1.8, 2.3, 2.8, 3.4, 4.1, 4.9, 5.8};
  const MeanColor usual = meanBetween(eye, place, 0, HUGE_VAL);
  const Bitmap plane = excessOfRed(eye, usual);

  struct Candidate {
    LXPoint center;
    double radius = 0, score = -HUGE_VAL;
    Prominence prominence;
  };
  std::vector<Candidate> candidates;  // for each possible centre, the best radius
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
  const auto redBetween = [&](double near, double far) {
    return levelOf(meanBetween(eye, best.center, near, far).red);
  };
  const double inside = 0.85 * best.radius, rim = 1.25 * best.radius + 1;
  const double glow = redBetween(0, inside) - redBetween(rim, rim + 2);
  std::vector<double> tints;
  forEachPixelInRing(eye, best.center, 0, inside,
                     [&](LXPoint, const uint8_t* c) { tints.push_back(tintOf(c[0], otherThanRed(c))); });
  const double tint = percentile(tints, 0.5) - tintOf(usual.red, usual.green);
  // An iris has its black pupil in the middle.
  const bool isIris = meanBetween(eye, best.center, 0, kMiddle * best.radius).red <
                      kBlack * meanBetween(eye, best.center, kMiddle * best.radius, inside).red;
  RedDisc disc{best.center, best.radius};
  const double beyond = prominenceAt(plane, best.center, 6).outside;  // no pupil is as wide
  const double edgeLevel = (best.prominence.inside + beyond) / 2;
  fitDisc(withoutOtherRed(plane, 255 * edgeLevel, best.center, best.radius), edgeLevel, disc.center, disc.radius);
  disc.pupil = pixelsOfPupil(plane, beyond, disc);
  const bool isFringe = disc.pupil.size() < kLeastArea;  // so few pixels are a fringe of colour beside a catch-light
  // The coefficients of a logistic regression over 47 faces in four lights, healthy and with pupils painted in six
  // reds.
  constexpr double kBias = 4, kOfEdge = 1.66, kOfTint = -1.84, kOfGlow = 2.35;
  if (!isIris && !isFringe)
    disc.logOdds = kBias + kOfEdge * std::log(std::max(best.score, 0.0) + 0.02) + kOfTint * tint + kOfGlow * glow;
  return disc;
}

}  // namespace VL::RedEye::Pairs
