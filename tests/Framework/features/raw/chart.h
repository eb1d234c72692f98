// A chart of 24 colours, each in 16 × 16 pixels, and the colour difference between it and an image of it.
#pragma once
#include "shots.h"

inline Color patch(int i) { return {0.1 + 0.25 * (i % 3), 0.08 + 0.2 * (i / 3 % 4), 0.12 + 0.4 * (i / 12)}; }
inline Color chart(double x, double y) {
  return patch(std::clamp(int(x / 16), 0, 5) + 6 * std::clamp(int(y / 16), 0, 3));
}

inline double deltaE(const Color& a, const Color& b) {
  const auto lab = [](const Color& c) -> LXTriple {
    const double x = std::cbrt(0.4339 * c[0] + 0.3762 * c[1] + 0.1899 * c[2]), y = std::cbrt(luminance(c));
    const double z = std::cbrt(0.0178 * c[0] + 0.1094 * c[1] + 0.8728 * c[2]);
    return {116 * y, 500 * (x - y), 200 * (y - z)};
  };
  return std::hypot(lab(a)[0] - lab(b)[0], lab(a)[1] - lab(b)[1], lab(a)[2] - lab(b)[2]);
}

// Expects the chart in an image that was turned upright by its orientation, and reduced by `step`.
inline void expectChart(const Developed& picture, int orientation = 1, int step = 1) {
  for (int i = 0; i < 24; i++) {
    int x = (8 + 16 * (i % 6)) / step, y = (8 + 16 * (i / 6)) / step;
    if (orientation > 4) std::swap(x, y);
    if (orientation % 4 >= 2) x = picture.width - 1 - x;
    if (orientation % 4 == 3 || orientation % 4 == 0) y = picture.height - 1 - y;
    EXPECT_LT(deltaE(picture.at(x, y), patch(i)), 1) << "patch " << i;
  }
}
