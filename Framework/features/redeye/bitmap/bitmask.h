// One bit for each pixel of a bitmap: the regions that the analysis finds.
#pragma once
#include <bit>
#include <vector>

#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

class Bitmask {
 public:
  Bitmask() = default;
  Bitmask(int32_t width, int32_t height);  // all clear

  int32_t width() const { return width_; }
  int32_t height() const { return height_; }
  BitmapRect bounds() const { return makeBitmapRect(0, 0, width_, height_); }

  // Points beyond the mask read as `outside`, and can't be set.
  bool at(int32_t x, int32_t y, bool outside = false) const {
    return bounds().contains(x, y) ? (words_[wordOf(x, y)] >> (x % kWordBits)) & 1 : outside;
  }
  void set(int32_t x, int32_t y, bool value = true) {
    if (!bounds().contains(x, y)) return;
    const uint64_t bit = uint64_t{1} << (x % kWordBits);
    uint64_t& word = words_[wordOf(x, y)];
    word = value ? word | bit : word & ~bit;
  }
  void clear() { std::ranges::fill(words_, 0); }

  // Calls f(x, y) for the set bits of a rectangle, row by row. Bits that `f` clears ahead of it may still be visited.
  template <class F>
  void forEachSetBit(const BitmapRect& rect, F f) const {
    const BitmapRect r = intersectBitmapRects(rect, bounds());
    for (int32_t y = r.minrow; y < r.maxrow; y++)
      for (int32_t first = r.mincol - r.mincol % kWordBits; first < r.maxcol; first += kWordBits)
        for (uint64_t word = words_[wordOf(first, y)]; word; word &= word - 1)
          if (const int32_t x = first + std::countr_zero(word); x >= r.mincol && x < r.maxcol) f(x, y);
  }

  bool operator==(const Bitmask&) const = default;

 private:
  static constexpr int32_t kWordBits = 64;
  size_t wordOf(int32_t x, int32_t y) const { return size_t(y) * rowWords_ + size_t(x / kWordBits); }

  int32_t width_ = 0, height_ = 0;
  size_t rowWords_ = 0;
  std::vector<uint64_t> words_;
};

// The pixels whose first sample is above the threshold.
Bitmask computeThresholdedBitmask(const Bitmap&, int32_t threshold);
// Clears in the first what is set in the second.
void bitmaskMinus(Bitmask&, const Bitmask&);

// In the functions below, neighbours outside the mask count as `edge`.
Bitmask spreadBitmask(const Bitmask&, bool edge);  // dilated: adds pixels that have one of four neighbours set
Bitmask chokeBitmask(const Bitmask&, bool edge);   // eroded: removes pixels that have one of four neighbours clear
// Adds the pixels that have at least two of eight neighbours set. Only a region that touches the mask's edge may grow
// beyond its bounding box.
Bitmask spreadBitmask3(const Bitmask&, bool edge);

// How many of the pixels to the left and right, above and below are set.
inline int setNeighbours(const Bitmask& m, int32_t x, int32_t y, bool edge = false) {
  return m.at(x - 1, y, edge) + m.at(x + 1, y, edge) + m.at(x, y - 1, edge) + m.at(x, y + 1, edge);
}

}  // namespace VL::RedEye
