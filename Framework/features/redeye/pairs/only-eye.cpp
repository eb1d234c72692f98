#include "redeye/pairs/only-eye.h"

#include <numeric>

#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/pairs/white-pupils.h"

namespace VL::RedEye::Pairs {
namespace {

// Green as a part of red, where it is reddest. Skin has more of it than most red pupils.
double greennessOf(const RedDisc& disc) { return disc.color.green / std::max(disc.color.red, 1.0); }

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

// The redder and rounder it is, the farther off it may lie.
bool isMeantRedPupil(const RedDisc& disc, const Change& change, const Bitmap& eye, double distance) {
  // The weights are those that part red pupils from what is found in healthy eyes best.
  constexpr double kUneven = 25, kPale = 5, kCopper = 20, kLeast = -7;
  const double doubt =
      distance + kUneven * (spreadOf(change.pixels) - 1) + (disc.isPale ? kPale : 0) + kCopper * disc.copper;
  return disc.certainty - doubt > kLeast && !isShadedSkin(disc, change, eye);
}

// Large catch-lights fade toward their edges. The iris lies all around a pupil, and on one side of the white of the
// eye.
bool isMeantWhitePupil(const Change& change, const Bitmap& eye, double distance) {
  constexpr double kNearly = 0.9, kLeastEven = 0.27, kDark = 0.65;
  constexpr double kInside = 0.8, kAround = 1.1, kAroundEnd = 1.6;  // in radii
  constexpr int kDirections = 12, kLeastDark = 10;
  if (distance > change.radius || !isWhiteDisc(change, eye)) return false;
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

// How far it is dark around a spot of this radius in the middle of the picture, in its radii.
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

// In a healthy eye a catch-light can look like a white pupil, or like a pale red one in cold light. But a white pupil
// has an iris around it, and a catch-light first the black pupil.
bool isCatchLight(const RedDisc& disc, const Change& change, const EyeView& view, const EyeViewer& viewer) {
  constexpr double kReddest = 0.6;
  constexpr double kRadius = 5, kWidestIris = 2.2;
  if (greennessOf(disc) < kReddest) return false;
  const EyeView closer = viewer.magnified(change, view, kRadius);
  return closer.pixels && reachOfDarkAround(closer.pixels, kRadius) > kWidestIris;
}

// As wide as a face that has eyes to point at.
bool isSkin(const RedDisc& disc, const Change& change, const EyeView& view, bool isFromCopy) {
  constexpr double kLeastFace = 12;  // its radius, in pixels of the picture
  const double reddest = isFromCopy ? 0.48 : 0.57;
  return change.radius >= kLeastFace * view.scale && greennessOf(disc) > reddest;
}

// An eye within the frame of glasses can look like a pupil from afar. But no pupil has another one in it.
bool holdsPupil(const Change& change, const EyeView& view, const EyeViewer& viewer) {
  constexpr double kRadius = 20, kReach = 12;
  const EyeView closer = viewer.magnified(change, view, kRadius);
  if (!closer.pixels) return false;
  const RedDisc disc = redDiscNear(closer.pixels, kMiddle, kReach);
  return disc.isIris || disc.certainty > 0;
}

// A small face can look like a pupil from afar, and so can a healthy eye within the frame of glasses. But these have
// eyes, lashes and a mouth, while nothing in a pupil is dark.
bool isFace(const Change& change, const EyeView& view, const EyeViewer& viewer) {
  constexpr double kLeastRadius = 7;  // in pixels of the picture; smaller faces have hardly any eyes
  constexpr double kRadius = 16, kInside = 12, kMostDark = 0.02;
  const double radius = change.radius / view.scale;
  if (radius < kLeastRadius) return false;
  const EyeView closer = viewer.magnified(change, view, kRadius);
  std::vector<uint8_t> reds;
  forEachPixelInRing(closer.pixels, kMiddle, 0, kInside, [&](LXPoint, const uint8_t* c) { reds.push_back(c[0]); });
  if (reds.empty()) return true;
  const double dark = 0.5 * percentile(reds, 0.5);
  return double(std::ranges::count_if(reds, [&](uint8_t red) { return red < dark; })) > kMostDark * double(reds.size());
}

// Behind red or orange glasses a whole lens is as red as a pupil. But in it lie lids and lashes, which are darker than
// its rim, and on some sides only. A pupil may be darker in its middle, or lit from one side, but not both.
bool isLens(const Change& change, const EyeView& view, const EyeViewer& viewer) {
  constexpr double kLeastRadius = 8;  // in pixels of the picture; an eye in a smaller lens is hardly seen
  constexpr double kRadius = 16, kDark = 0.82;
  constexpr int kInside = 3, kEdge = 10, kEdgeEnd = 14;  // from the middle
  const Points red = redPartOf(change, view.pixels);
  const Change disc{.center = HullEngine::meanOf(red), .radius = std::sqrt(double(red.size()) / kPi)};
  if (disc.radius < kLeastRadius * view.scale) return false;
  const EyeView closer = viewer.magnified(disc, view, kRadius);
  if (!closer.pixels) return true;
  std::vector<double> inside, edge, shares;  // the last beside what is usual at the same distance
  for (int i = kInside; i < kEdgeEnd; i++) {
    std::vector<double> ring;
    forEachPixelInRing(closer.pixels, kMiddle, i - 0.5, i + 0.5,
                       [&](LXPoint, const uint8_t* c) { ring.push_back(std::max<double>(c[0], 1)); });
    std::ranges::copy(ring, std::back_inserter(i < kEdge ? inside : edge));
    const double usual = percentile(ring, 0.5);
    if (i < kEdge) std::ranges::transform(ring, std::back_inserter(shares), [&](double red) { return red / usual; });
  }
  return percentile(inside, 0.1) < kDark * percentile(edge, 0.5) && percentile(shares, 0.05) < kDark;
}

}  // namespace

Pupil pupilPointedAt(LXPoint place, const Change& change, const EyeView& view, const EyeViewer& viewer,
                     bool isFromCopy) {
  if (!change) return Pupil::None;
  const RedDisc disc = redDiscOf(change, view.pixels);
  if (isCatchLight(disc, change, view, viewer)) return Pupil::None;
  const double distance = length(view.inPicture(change.center) - place) * view.scale;
  // In a copy, bright faces look like white pupils.
  if (!isFromCopy && isMeantWhitePupil(change, view.pixels, distance) && !isFace(change, view, viewer))
    return Pupil::White;
  const bool isRed = isMeantRedPupil(disc, change, view.pixels, distance) && !isSkin(disc, change, view, isFromCopy) &&
                     !holdsPupil(change, view, viewer) && !isLens(change, view, viewer);
  // By its colour and its edge. One that is lit from the side has a dark part, too.
  const bool isSure = disc.certainty > 0;
  return isRed && (isSure || !isFace(change, view, viewer)) ? Pupil::Red : Pupil::None;
}

}  // namespace VL::RedEye::Pairs
