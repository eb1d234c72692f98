#pragma once
#include <algorithm>
#include <cstddef>

namespace work {

// Rows cut into bands for forEach: high ones first, low ones for the last rows, so that all threads end together.
class Bands {
 public:
  Bands(size_t rows, size_t high, size_t low, size_t lastRows)
      : rows_(rows), high_(high), low_(low), highBands_(rows > lastRows ? (rows - lastRows) / high : 0) {}

  size_t count() const { return highBands_ + (rows_ - highBands_ * high_ + low_ - 1) / low_; }
  size_t begin(size_t band) const {
    const size_t high = std::min(band, highBands_);
    return std::min(high * high_ + (band - high) * low_, rows_);
  }
  size_t end(size_t band) const { return begin(band + 1); }

 private:
  size_t rows_, high_, low_, highBands_;
};

}  // namespace work
