/*
 * Measures how red the pixels under the mask are, and leaves the mask alone unless they are red
 * enough. Otherwise it grows the mask by one pixel per pass, into neighbours that are red both
 * against the pupil's average and against their own brightness.
 */
#include "redeye/hull-engine/red-rim.h"

#include <algorithm>

namespace VL::RedEye::HullEngine {
namespace {

// By how much red exceeds green and blue.
double excessOf(const uint8_t* p) { return p[2] - double(std::max(p[0], p[1])); }

double ramp(double v, double from, double to) { return std::clamp((v - from) / (to - from), 0.0, 1.0); }

// Relative to the pixel's own red, so that shade matters less: red 200 with green and blue 100
// gives 0.5. The divisor is at least 1 for black pixels.
double shareOf(const uint8_t* p) { return excessOf(p) / std::max<double>(p[2], 1); }

double excessUnder(const Bitmap& mask, const Bitmap& colors) {
  // The weight starts at 1, so an empty mask gives 0 instead of a division by zero.
  double sum = 0, weight = 1;
  for (int32_t y = 0; y < mask.height; y++)
    for (int32_t x = 0; x < mask.width; x++) {
      sum += mask.at(x, y) * excessOf(colors.pixel(x, y));
      weight += mask.at(x, y);
    }
  return sum / weight;
}

double shareBeside(const Bitmap& mask, const Bitmap& colors) {
  double sum = 0, count = 1;
  for (int32_t y = 0; y < mask.height; y++)
    for (int32_t x = 0; x < mask.width; x++)
      if (!mask.at(x, y)) sum += shareOf(colors.pixel(x, y)), count++;
  return sum / count;
}

bool touches(const Bitmap& mask, int32_t x, int32_t y) {
  constexpr uint8_t kCovered = 64;
  return (x > 0 && mask.at(x - 1, y) >= kCovered) || (x + 1 < mask.width && mask.at(x + 1, y) >= kCovered) ||
         (y > 0 && mask.at(x, y - 1) >= kCovered) || (y + 1 < mask.height && mask.at(x, y + 1) >= kCovered);
}

}  // namespace

void coverRedRim(const Bitmap& colors, int32_t reach, Bitmap& mask) {
  constexpr double kLeastExcess = 40;  // the least excess of red in a red pupil; other pupils have no red rim
  const double usual = excessUnder(mask, colors);
  if (usual < kLeastExcess) return;
  // The second factor spares skin, which is redder in warm light.
  const double skins = std::max(0.3, shareBeside(mask, colors) + 0.1);
  const auto coverage = [&](int32_t x, int32_t y) {
    const uint8_t* p = colors.pixel(x, y);
    const double excess = excessOf(p);
    // With a usual excess of 100, coverage rises between an excess of 3 and 12. Either factor at 0
    // keeps the pixel out.
    return uint8_t(255 * ramp(excess, 0.03 * usual, 0.12 * usual) * ramp(shareOf(p), skins, skins + 0.2));
  };
  for (; reach > 0; reach--) {
    // Neighbours are looked up in a copy. In the mask itself, one pass could run on through pixels
    // it has just set, far beyond a single pixel.
    const Bitmap before = copyOfBitmap(mask);
    if (!before) return;
    for (int32_t y = 0; y < mask.height; y++)
      for (int32_t x = 0; x < mask.width; x++)
        if (before.at(x, y) < 255 && touches(before, x, y)) mask.at(x, y) = std::max(mask.at(x, y), coverage(x, y));
  }
}

}  // namespace VL::RedEye::HullEngine
