#include "redeye/bitmap/lookup.h"

#include <numbers>

namespace VL::RedEye {
namespace {

// The two pixels around a coordinate, which in a bitmap of one row or column are the same.
struct Between {
  int32_t first, second;
  float fraction;

  Between(float v, int32_t count) {
    v = v > 0 ? std::min(v, float(count - 1)) : 0;
    first = std::max(std::min(truncateToInt(v), count - 2), 0);
    second = std::min(first + 1, count - 1);
    fraction = v - float(first);
  }
};

template <class Sample>
struct Cell {
  Between x, y;
  const Sample *p00, *p10, *p01, *p11;

  Cell(const Bitmap& b, float atX, float atY)
      : x(atX, b.width),
        y(atY, b.height),
        p00(b.pixel<Sample>(x.first, y.first)),
        p10(b.pixel<Sample>(x.second, y.first)),
        p01(b.pixel<Sample>(x.first, y.second)),
        p11(b.pixel<Sample>(x.second, y.second)) {}

  float mix(float v00, float v10, float v01, float v11) const {
    const float top = v00 + (v10 - v00) * x.fraction, bottom = v01 + (v11 - v01) * x.fraction;
    return top + (bottom - top) * y.fraction;
  }
  float operator[](int s) const { return mix(p00[s], p10[s], p01[s], p11[s]); }
};

}  // namespace

bool bilinearLookupTest(const Bitmap& b, float x, float y) {
  return x >= 0 && x <= float(b.width - 1) && y >= 0 && y <= float(b.height - 1);
}

int32_t bilinearLookup(const Bitmap& b, float x, float y) { return roundToInt(Cell<uint8_t>(b, x, y)[0]); }

int32_t bilinearLookupAccurate(const Bitmap& b, float x, float y) {
  const Cell<uint8_t> c(b, x, y);
  const int32_t fx = roundToInt(64 * c.x.fraction), fy = roundToInt(64 * c.y.fraction);
  const int32_t top = *c.p00 + (((*c.p10 - *c.p00) * fx + 32) >> 6);
  const int32_t bottom = *c.p01 + (((*c.p11 - *c.p01) * fx + 32) >> 6);
  return 64 * top + (bottom - top) * fy;
}

std::array<int32_t, 2> bilinearCbCrLookup(const Bitmap& b, float x, float y) {
  const Cell<uint8_t> c(b, x, y);
  return {roundToInt(c[0]), roundToInt(c[1])};
}

std::array<int32_t, 4> bilinearARGB8LookupComponents(const Bitmap& b, float x, float y) {
  const Cell<uint8_t> c(b, x, y);
  return {roundToInt(c[0]), roundToInt(c[1]), roundToInt(c[2]), roundToInt(c[3])};
}

std::array<float, 4> bilinearFloat4LookupComponents(const Bitmap& b, float x, float y) {
  const Cell<float> c(b, x, y);
  const float dx = c[0], dy = c[1], length = std::sqrt(dx * dx + dy * dy), scale = length > 0 ? 1 / length : 0;
  const auto turn = [&](const float* p) { return std::remainder(p[3] - c.p00[3], 2 * std::numbers::pi_v<float>); };
  return {dx * scale, dy * scale, c[2], c.p00[3] + c.mix(0, turn(c.p10), turn(c.p01), turn(c.p11))};
}

}  // namespace VL::RedEye
