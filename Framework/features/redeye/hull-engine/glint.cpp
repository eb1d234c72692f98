/*
 * Reduces a map of shine to one soft spot, in place. The bright samples give a centre, and the
 * profile around it decides whether the shine itself is kept. If not, the position of the mask's
 * centre of mass decides between a drawn disc and an empty map.
 */
#include "redeye/hull-engine/glint.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {
namespace {

// Returns the centre of mass of all samples that aren't 0, with the weights weigh(position, sample). Nothing if the
// total weight is 0.
std::optional<LXPoint> weightedCenter(const Bitmap& plane, auto&& weigh) {
  LXPoint moment;
  double total = 0;
  for (int32_t y = 0; y < plane.height; y++)
    for (int32_t x = 0; x < plane.width; x++) {
      if (!plane.at(x, y)) continue;
      const LXPoint p{double(x), double(y)};
      const double weight = weigh(p, plane.at(x, y));
      moment = moment + p * weight;
      total += weight;
    }
  return total > 0 ? std::optional(moment * (1 / total)) : std::nullopt;
}

// Compares the averages on ten circles around the centre.
bool isBrightAndCompact(const Bitmap& glint, LXPoint center) {
  double circles[10] = {};
  for (int spoke = 0; spoke < 8; spoke++)
    for (int radius = 0; radius < std::ssize(circles); radius++) {
      const LXPoint p = center + direction(spoke * kPi / 4) * radius;
      circles[radius] += bilinearLookup(glint, float(p.x), float(p.y)) / 8.0;
    }
  const auto [darkest, brightest] = std::ranges::minmax(circles);
  // With a brightest circle of 200, some circle must average 56 or less. Testing the brightness
  // first also keeps 0 / 0 out of the ratio.
  return brightest >= 121 && darkest / brightest <= 0.28;
}

}  // namespace

void cleanGlint(Bitmap& glint, const Bitmap& mask, LXPoint origin, const Eye& eye, double iod) {
  const LXPoint eyePoint = eye.point - origin;
  const auto center = weightedCenter(glint, [&](LXPoint p, uint8_t shine) {
    const LXPoint d = p - eyePoint;
    const auto& m = eye.distMatrix;
    // The seventh power lets bright samples dominate: at the same distance, 128 weighs less than a
    // hundredth of 255.
    return length({m[0] * d.x + m[1] * d.y, m[2] * d.x + m[3] * d.y}) * std::pow(shine / 255.0, 7);
  });
  // A map without shine gets no drawn disc either, as there is no centre to put it on.
  if (!center) return;

  const double usualRadius = 0.025 * iod;
  const bool keep = isBrightAndCompact(glint, *center);
  const auto pupil = weightedCenter(mask, [](LXPoint, uint8_t coverage) { return coverage; });
  // For an iod of 200 a kept glint gets min(5, 3.5) = 3.5 and a drawn one 1.8. A radius of 0
  // clears the map.
  const double radius = keep ? std::min(std::max(usualRadius, 1.3), (usualRadius + 2) / 2)
                        : pupil && length(*pupil - eyePoint) < usualRadius ? artificialGlintRadius(iod)
                                                                           : 0;
  for (int32_t y = 0; y < glint.height; y++)
    for (int32_t x = 0; x < glint.width; x++) {
      // The spot is solid up to two pixels inside the radius and fades to 0 at it.
      const double disc = within((radius - length(LXPoint{double(x), double(y)} - *center)) / 2, 0, 1);
      glint.at(x, y) = clampToByte(roundToInt(disc * (keep ? glint.at(x, y) : 255)));
    }
}

}  // namespace VL::RedEye::HullEngine
