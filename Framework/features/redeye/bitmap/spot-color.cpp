#include "redeye/bitmap/spot-color.h"

#include <cmath>

namespace VL::RedEye {

SpotColor::SpotColor(const MeanColor& c) : luminance(lumaOf(c.red, c.green, c.blue)) {
  const auto [r, g, b] = c;
  const auto [low, high] = std::minmax({r, g, b});
  const double chroma = high - low, sum = high + low;
  lightness = chroma == 0 ? low / 255 : sum / 510;
  if (chroma == 0) return;
  const double sixths = r == high ? (g - b) / chroma + 2 : g == high ? (b - r) / chroma + 4 : (r - g) / chroma;
  hue = sixths / 6 - std::floor(sixths / 6);
  saturation = std::min(chroma / (sum <= 1 ? sum : 510 - sum), 1.0);
}

}  // namespace VL::RedEye
