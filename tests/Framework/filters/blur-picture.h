// The test image of the blurs, and weighted sums of its pixels.
#pragma once
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL::blurs {

inline constexpr int kWidth = 70, kHeight = 50;
inline vec4 colorAt(int x, int y) {
  if (x < 0 || y < 0 || x >= kWidth || y >= kHeight) return {};
  const float a = (x + y) % 11 ? 1 : 0.5f;
  return vec4{float((x * 13 + y * 7) % 32) / 32, float(x) / 70, (x / 8 + y / 8) % 2 ? 1.0f : 0.0f, 1} * a;
}

// The colour of the test image if its edge pixels are repeated infinitely.
inline vec4 endlessColorAt(int x, int y) {
  return colorAt(std::clamp(x, 0, kWidth - 1), std::clamp(y, 0, kHeight - 1));
}

// The weighted sum of the pixels around (x, y). dy points up.
inline vec4 sum(int x, int y, int reach, const std::function<double(int dx, int dy)>& weight,
                const Colors& colors = colorAt) {
  double r = 0, g = 0, b = 0, a = 0;
  for (int dy = -reach; dy <= reach; dy++)
    for (int dx = -reach; dx <= reach; dx++) {
      const vec4 c = colors(x + dx, y + dy);
      const double w = weight(dx, dy);
      r += w * c.x, g += w * c.y, b += w * c.z, a += w * c.w;
    }
  return {float(r), float(g), float(b), float(a)};
}
inline constexpr LXRect kRect{-15, -15, kWidth + 30, kHeight + 30};

// The colour at any position, interpolated bilinearly between the centres of the pixels.
inline vec4 between(const Colors& colors, double x, double y) {
  const int i = int(std::floor(x - 0.5)), j = int(std::floor(y - 0.5));
  const float s = float(x - 0.5 - i), t = float(y - 0.5 - j);
  return (colors(i, j) * (1 - s) + colors(i + 1, j) * s) * (1 - t) +
         (colors(i, j + 1) * (1 - s) + colors(i + 1, j + 1) * s) * t;
}

inline Ref<VLImage> filtered(const char* name, const Ref<BWDictionary>& inputs) {
  return picture(kWidth, kHeight, colorAt)->imageByApplyingFilter(name, inputs);
}

// One white pixel at the origin.
inline Ref<VLImage> pointOfLight() {
  return picture(1, 1, [](int, int) { return vec4{1, 1, 1, 1}; });
}

// A blur must not change the inner part of an opaque image of one colour.
inline void expectFlatStaysFlat(const char* name, const Ref<BWDictionary>& inputs) {
  const Colors flat = [](int, int) { return vec4{0.25f, 0.5f, 0.75f, 1}; };
  expectPicture(picture(8, 8, flat)->imageByClampingToExtent()->imageByApplyingFilter(name, inputs), {-5, 3, 20, 12},
                flat, 3e-3f);
}

}  // namespace VL::blurs
