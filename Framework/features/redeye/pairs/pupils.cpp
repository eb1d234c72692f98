#include "redeye/pairs/pupils.h"

namespace VL::RedEye::Pairs {
namespace {

LXPoint middleOf(const Bitmap& eye) { return {(eye.width - 1) / 2.0, (eye.height - 1) / 2.0}; }

double lumaOf(const MeanColor& c) { return RedEye::lumaOf(c.red, c.green, c.blue); }

Bitmap planeOf(const Bitmap& eye, auto&& sample) {
  Bitmap plane = initBitmap(eye.width, eye.height);
  for (int32_t y = 0; y < plane.height; y++)
    for (int32_t x = 0; x < plane.width; x++) {
      const uint8_t* p = eye.pixel(x, y);
      plane.at(x, y) = clampToByte(roundToInt(sample(MeanColor{double(p[0]), double(p[1]), double(p[2])})));
    }
  return plane;
}

// Of all pixels within the radius of the eye's picture.
MeanColor meanColor(const Bitmap& eye, LXPoint center, double radius) {
  ColorSum sum;
  for (int32_t y = 0; y < eye.height; y++)
    for (int32_t x = 0; x < eye.width; x++)
      if (length(LXPoint{double(x), double(y)} - center) < radius) {
        const uint8_t* p = eye.pixel(x, y);
        sum.add(p[0], p[1], p[2]);
      }
  return sum.mean();
}

// A colour beside that of the whole eye, so that the light doesn't matter.
struct InItsLight {
  double green;  // how much it has beside its red
  double glow;   // how much red it has

  InItsLight(const MeanColor& c, const Bitmap& eye) {
    const MeanColor all = meanColor(eye, middleOf(eye), HUGE_VAL);
    green = c.green * all.red / std::max(c.red * all.green, 1.0);
    glow = c.red / std::max(all.red, 1.0);
  }
};

// Red pupils differ from irises and skin mostly by how little green and blue they have beside their red.
std::array<double, 3> tintOf(const MeanColor& c) {
  const double red = c.red + 20;
  return {200 * (c.red - c.green) / red, 100 * (c.red - c.blue) / red, 60 * std::log(red)};
}

double difference(const MeanColor& a, const MeanColor& b) {
  const auto s = tintOf(a), t = tintOf(b);
  return std::hypot(s[0] - t[0], s[1] - t[1], s[2] - t[2]);
}

// In a plane of how much each pixel is like the pupil, and not like what surrounds that.
Disc discLike(const Spot& pupil, const Bitmap& eye, std::span<const double> sizes, LXPoint place, double reach) {
  const double unlike = std::max(difference(pupil.color, pupil.around), 25.0);
  const Bitmap likeness =
      planeOf(eye, [&](const MeanColor& c) { return 255 * std::max(1 - difference(c, pupil.color) / unlike, 0.0); });
  std::vector<double> radii;
  for (const double size : sizes) radii.push_back(size * pupil.radius);
  return clearestDisc(likeness, Tone::Bright, radii,
                      [&](LXPoint center, double) { return length(center - place) <= reach; });
}

}  // namespace

Spot withoutRim(const Spot& spot, const Bitmap& eye) {
  constexpr double kSizes[] = {0.45, 0.52, 0.6, 0.69, 0.79, 0.9, 1};
  const Disc disc = discLike(spot, eye, kSizes, spot.center, 0.4 * spot.radius);
  return disc.contrast > 0.4 ? spotAt(eye, disc.center, disc.radius) : spot;
}

bool mayBeIris(const Spot& spot, const Bitmap& eye, LXPoint eyeAxis) {
  const InItsLight color(spot.color, eye);
  if (color.glow > 0.85 || color.green < 0.55) return false;
  constexpr double kRadii[] = {1.4, 1.7, 2.1, 2.5, 3, 3.6, 4.3, 5.2};
  const Disc pupil = clearestDisc(planeOf(eye, lumaOf), Tone::Dark, kRadii, [&](LXPoint center, double radius) {
    const LXPoint way = center - spot.center;
    const double gap = length(way) / (spot.radius + radius);
    return gap > 0.45 && gap < 1.25 && std::abs(HullEngine::cross(eyeAxis, way)) < 0.7 * std::abs(dot(eyeAxis, way));
  });
  return pupil.contrast > 0.25 && pupil.inside < 0.75 * lumaOf(spot.color);
}

Twin twinOf(const Spot& pupil, const Bitmap& eye) {
  constexpr double kSizes[] = {0.7, 0.84, 1, 1.2};
  const Disc disc = discLike(pupil, eye, kSizes, middleOf(eye), 0.2 * kDistanceOfEyes);
  if (disc.contrast == 0) return {};
  const MeanColor color = meanColor(eye, disc.center, 0.9 * disc.radius);
  const auto [green, glow] = InItsLight(color, eye);
  // The weights are those that part painted red eyes from healthy ones best.
  return {disc, color,
          disc.contrast * disc.inside / 255 + 0.25 * (glow - green) -
              1.2 * length(disc.center - middleOf(eye)) / kDistanceOfEyes};
}

}  // namespace VL::RedEye::Pairs
