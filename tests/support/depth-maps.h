// Disparity maps for tests of the filters that refine them.
#pragma once
#include "filters/filter-kit.h"
#include "support/pictures.h"

namespace VL {

using Values = std::function<float(int x, int y)>;

inline Ref<VLImage> mapOf(int width, int height, const Values& values) {
  return picture(width, height, [=](int x, int y) { return vec4{values(x, y), 0, 0, 1}; });
}
inline Ref<VLImage> flatMap(int width, int height, float value) {
  return mapOf(width, height, [=](int, int) { return value; });
}

inline Picture whole(const Ref<VLImage>& image, Renderer renderer = Renderer::GPU) {
  return rendered(renderer, image, image->extent());
}
inline Values redOf(const Picture& p) {
  return [p](int x, int y) { return p.at(x, y).x; };
}

// Compares the red channel over the image's extent, on both renderers.
inline void expectMap(const Ref<VLImage>& image, const Values& expected, float tolerance = 2e-3f) {
  ASSERT_FALSE(LXRectIsEmpty(image->extent()));
  for (const Renderer renderer : kRenderers) {
    const Picture p = whole(image, renderer);
    const auto wanted = [&](int x, int y) {
      vec4 color = p.at(x, y);
      color.x = expected(x, y);
      return color;
    };
    const Differences d = differences(p, wanted, tolerance);
    EXPECT_EQ(d.count, 0) << nameOf(renderer) << " " << d.first;
  }
}

// A red disc at disparity 1 before a blue wall at 0.25, at any resolution.
struct DiscScene {
  int width, height;

  // Returns the distance from the disc's edge, in units of the image's height; negative inside.
  float distance(int x, int y, int columns, int rows) const {
    const float across = ((float(x) + 0.5f) / float(columns) - 0.45f) * float(width) / float(height);
    return std::hypot(across, (float(y) + 0.5f) / float(rows) - 0.55f) - 0.3f;
  }
  Ref<VLImage> photo() const {
    return picture(width, height, [*this](int x, int y) {
      return distance(x, y, width, height) < 0 ? vec4{0.8f, 0.3f, 0.2f, 1} : vec4{0.1f, 0.2f, 0.5f, 1};
    });
  }
  // The disc's edge is a ramp that is `rim` pixels of the map wide.
  Ref<VLImage> map(int columns, int rows, float inside = 1, float outside = 0.25f, float rim = 1) const {
    return mapOf(columns, rows, [=, *this](int x, int y) {
      return std::lerp(inside, outside, std::clamp(distance(x, y, columns, rows) * float(rows) / rim + 0.5f, 0.f, 1.f));
    });
  }
  // Returns the mean error of a disparity map near the disc's edge.
  float error(const Ref<VLImage>& map) const {
    const Picture p = whole(map);
    const int columns = int(p.rect.width), rows = int(p.rect.height);
    float sum = 0, count = 0;
    for (int y = 0; y < rows; y++)
      for (int x = 0; x < columns; x++)
        if (const float d = distance(x, y, columns, rows); std::fabs(d) < 0.06f)
          sum += std::fabs(p.at(x, y).x - (d < 0 ? 1 : 0.25f)), count++;
    return sum / count;
  }
};

}  // namespace VL
