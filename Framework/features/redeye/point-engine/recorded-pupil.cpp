/*
 * Two independent tests for carrying a recorded pupil over to another copy of a photo. One
 * compares proportions by cross-multiplying; the other gathers colours in one pass over an inner
 * disc and a ring around it, and then compares shade and redness.
 */
#include "redeye/point-engine/recorded-pupil.h"

#include <array>
#include <cmath>

#include "redeye/bitmap/spot-color.h"

namespace VL::RedEye::PointEngine {

bool isWholePicture(const StoredPointRepair& repair, const Placement& place) {
  if (!repair.fullImageWidth || !repair.fullImageHeight) return false;
  const double width = *repair.fullImageWidth, height = *repair.fullImageHeight;
  // The tolerance allows for sides rounded to whole pixels. For a record of 3000 x 2000, a copy of
  // 1000 x 667 differs by 1000, within 5000; a crop to 1000 x 600 differs by 200000.
  return std::abs(width * place.fullHeight - height * place.fullWidth) <= width + height;
}

bool showsPupil(const RedEyeFrame& frame, const BitmapRect& recorded, const ShadeTemplate& shades) {
  // The pupil must be redder than its surroundings in most directions. In `kOthers` of them, something else may be as
  // red, such as a lid.
  constexpr int kSides = 8, kOthers = 3;
  constexpr double kInside = 0.6, kAround = 1, kAroundEnd = 1.5;  // in radii of the pupil
  constexpr double kLeastStep = 8, kFarthestShade = 30;
  // A third of the width on either side extends the area to 1.67 radii, enough for the ring that
  // ends at 1.5.
  const BitmapRect area = intersectBitmapRects(insetBitmapRect(recorded, -recorded.width() / 3, -recorded.height() / 3),
                                               frame.pixels.bounds());
  if (area.empty()) return false;
  const Bitmap pixels = frame.currentPixels(area);
  const BitmapRect pupil = relativeBitmapRect(recorded, area);
  ColorSum inside;
  std::array<ColorSum, kSides> around;
  double shade = 0;
  for (int32_t y = 0; y < pixels.height; y++)
    for (int32_t x = 0; x < pixels.width; x++) {
      const uint8_t* c = pixels.pixel(x, y);
      // Doubling keeps pixel centres exact: in a pupil from column 10 to 40, column 39 lies at (79
      // - 50) / 30 = 0.97 radii.
      const double right = (2.0 * x + 1 - pupil.mincol - pupil.maxcol) / pupil.width();
      const double down = (2.0 * y + 1 - pupil.minrow - pupil.maxrow) / pupil.height();
      const double radii = std::hypot(right, down);
      if (radii < kInside) {
        inside.add(c[0], c[1], c[2]);
        shade += std::min(c[1], c[2]);
      } else if (radii > kAround && radii < kAroundEnd) {
        const double turn = std::atan2(down, right) / (2 * std::numbers::pi) + 0.5;
        // An angle of exactly pi makes the turn 1 and the index 8; the remainder brings it back to
        // side 0.
        around[size_t(turn * kSides) % kSides].add(c[0], c[1], c[2]);
      }
    }
  if (inside.weight() == 0 || std::abs(shade / inside.weight() - shades.average) > kFarthestShade) return false;
  const auto redness = [](const ColorSum& sum) {
    const MeanColor c = sum.mean();
    return c.red - std::max(c.green, c.blue);
  };
  return std::ranges::count_if(around, [&](const ColorSum& side) {
           return redness(inside) - redness(side) > kLeastStep;
         }) >= kSides - kOthers;
}

}  // namespace VL::RedEye::PointEngine
