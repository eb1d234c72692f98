/*
 * Describes a pupil's colour in two ways that share the hue scale of hueClass(). One counts pixels
 * by hue and shade and names a class from the combinations that are common; the other gives shade
 * statistics and a mean hue. Pixels without a hue count as red in the first and are left out of
 * the mean in the second.
 */
#include "redeye/point-engine/pupil-colors.h"

#include "redeye/point-engine/histogram.h"

namespace VL::RedEye::PointEngine {
namespace {

constexpr int32_t kHues = 9, kLevels = 8;

// Returns the class of a hue from red (0) to yellow (8); nothing for other hues.
std::optional<int32_t> hueClass(Color c) {
  if (c.b > c.g || c.b >= c.r) return std::nullopt;
  // Red 200, green 100 and blue 50 give 16 and so class 4. Green equal to red gives 8, and greener
  // colours are capped there.
  return std::min(((c.g - c.b) * 64 / (c.r - c.b + c.g - c.b) + 2) >> 2, kHues - 1);
}

EyeCase eyeCaseOf(int32_t lowestHue, int32_t highestHue, int32_t level) {
  if (level <= 1) return highestHue < 2 ? EyeCase::DarkRed : EyeCase::DarkOrange;
  if (highestHue == 0) return EyeCase::BrightRed;
  if ((lowestHue == 1 || lowestHue == 2) && highestHue > 2) return EyeCase::RedToOrange;
  if (lowestHue == 3 && highestHue == 3) return EyeCase::Orange;
  return highestHue < 5 ? EyeCase::Mixed : EyeCase::Yellow;
}

}  // namespace

EyeColors examineBitmask(const Planes& planes, const Bitmask& mask) {
  int32_t counts[kHues][kLevels] = {}, most = 0;
  mask.forEachSetBit(planes.luma.bounds(), [&](int32_t x, int32_t y) {
    const Color c = planes.colorAt(x, y);
    most = std::max(most, ++counts[hueClass(c).value_or(0)][c.shade() >> 5]);
  });
  if (most <= 1) return {};

  // The darkest level has no hue to speak of.
  int32_t lowestHue = kHues, highestHue = -1, highestLevel = -1;
  for (int32_t hue = 0; hue < kHues; hue++)
    for (int32_t level = 1; level < kLevels; level++) {
      // If the fullest cell holds 30 pixels, a cell needs more than 10 to be common.
      if (counts[hue][level] <= most / 3) continue;
      lowestHue = std::min(lowestHue, hue);
      highestHue = hue;
      highestLevel = std::max(highestLevel, level);
    }
  // When only the darkest level is filled, both highest values are still -1 here, which gives
  // DarkRed.
  return {eyeCaseOf(lowestHue, highestHue, highestLevel), highestLevel};
}

PupilColors examineAlpha(const Planes& planes, const Bitmap& alpha) {
  Histogram shades;
  int32_t hueSum = 0, hues = 0;
  for (int32_t y = 0; y < alpha.height; y++)
    for (int32_t x = 0; x < alpha.width; x++) {
      if (alpha.at(x, y) < 128) continue;
      const Color c = planes.colorAt(x, y);
      shades.add(c.shade());
      if (const auto hue = hueClass(c)) hueSum += *hue, hues++;
    }
  // The catch-light counts neither for the highest shade nor for the average.
  const int32_t brightest = (5 * shades.total() + 50) / 100;
  // Of 200 pixels the 10 brightest are passed over for the highest shade. Without any pixel the
  // lowest and the median are 256 and the highest is -1.
  return {{shades.lowest(0), shades.median(), shades.highest(brightest), shades.meanBelow(200)},
          hues ? float(hueSum) / float(hues) : 0};
}

}  // namespace VL::RedEye::PointEngine
