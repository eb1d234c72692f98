// How often each value of a byte occurs.
#pragma once
#include <array>

#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::PointEngine {

class Histogram {
 public:
  void add(uint8_t value) { counts_[value]++, total_++; }
  int32_t total() const { return total_; }

  // Returns the value that follows after the `passed` darkest ones; 256 if there are no more.
  int32_t lowest(int32_t passed) const {
    int32_t value = 0;
    while (value < 256 && (passed -= counts_[size_t(value)]) >= 0) value++;
    return value;
  }
  // Returns the value that follows after the `passed` brightest ones; -1 if there are no more.
  int32_t highest(int32_t passed) const { return passed < total_ ? lowest(total_ - 1 - passed) : -1; }
  int32_t median() const { return lowest((total_ + 1) / 2); }

  // The average of the values below a limit; 0 if there are none.
  int32_t meanBelow(int32_t limit) const {
    int64_t sum = 0, count = 0;
    for (int32_t value = 0; value < limit; value++) {
      sum += int64_t{value} * counts_[size_t(value)];
      count += counts_[size_t(value)];
    }
    return count ? int32_t(sum / count) : 0;
  }

 private:
  std::array<int32_t, 256> counts_{};
  int32_t total_ = 0;
};

// The range of the values in a plane, without four outliers at either end.
struct Levels {
  int32_t low, median, high;
};
inline Levels histogramBitmap(const Bitmap& plane) {
  Histogram histogram;
  for (int32_t y = 0; y < plane.height; y++)
    for (int32_t x = 0; x < plane.width; x++) histogram.add(plane.at(x, y));
  return {histogram.lowest(4), histogram.median(), histogram.highest(4)};
}

}  // namespace VL::RedEye::PointEngine
