// A summed-area table: the sum of any rectangle of an image in constant time. In a table of floats, the sums of
// millions of pixels would leave no precision for a small rectangle. So this table uses floats only within small
// blocks, and doubles for everything to the left of a block and below it.
#pragma once
#include <bit>

#include "Plexa/Pages.h"
#include "filters/processor-pixels.h"

class SummedAreas {
 public:
  // Allocates memory for images of that width, and at most that height.
  SummedAreas(size_t width, size_t height);
  explicit operator bool() const { return blocks_; }  // false if the memory couldn't be allocated
  void fill(const PixelsInMemory&);

  // A position on an axis: whole pixels from the bottom left corner, and a fraction of the next one.
  struct Place {
    uint32_t block, pixel;
    float part;
  };
  // The position can be from 0 to the width, or the height.
  Place column(double x) const { return place(x, width_); }
  Place row(double y) const { return place(y, height_); }

  VL_INLINE vec4 sum(Place left, Place bottom, Place right, Place top) const {
    const Block &ll = at(left, bottom), &lr = at(right, bottom), &ul = at(left, top), &ur = at(right, top);
    Floats sum = (ur.upTo(right, top) - ul.upTo(left, top)) - (lr.upTo(right, bottom) - ll.upTo(left, bottom));
    // If both edges lie in the same column or row of blocks, these terms cancel out.
    if (left.block != right.block)
      sum += ((between(ur.left, top) - between(ul.left, top)) - (between(lr.left, bottom) - between(ll.left, bottom)))
                 .narrow();
    if (bottom.block != top.block)
      sum +=
          ((between(ur.below, right) - between(ul.below, left)) - (between(lr.below, right) - between(ll.below, left)))
              .narrow();
    return std::bit_cast<vec4>(sum);
  }

 private:
  static constexpr uint32_t kSide = 64;
  using Floats = float __attribute__((vector_size(16)));
  struct Doubles {
    using Pair = double __attribute__((vector_size(16)));
    Pair first, second;
    static Doubles of(Floats v) { return {Pair{v[0], v[1]}, Pair{v[2], v[3]}}; }
    Floats narrow() const { return Floats{float(first[0]), float(first[1]), float(second[0]), float(second[1])}; }
    Doubles operator+(const Doubles& o) const { return {first + o.first, second + o.second}; }
    Doubles operator-(const Doubles& o) const { return {first - o.first, second - o.second}; }
    Doubles operator*(double f) const { return {first * f, second * f}; }
  };
  template <class T>
  static VL_INLINE T between(const T* entries, Place p) {
    return entries[p.pixel] + (entries[p.pixel + 1] - entries[p.pixel]) * p.part;
  }

  // Entries lie at the corners of pixels, also on all edges of the block, so that a lookup needs no second block.
  struct Block {
    Floats inside[kSide + 1][kSide + 1];  // sums from the block's corner
    Doubles left[kSide + 1];              // sums of the block's rows, up to its left edge
    Doubles below[kSide + 1];             // sums from the picture's corner, up to the block's lower edge

    VL_INLINE Floats upTo(Place x, Place y) const {
      const Floats low = between(inside[y.pixel], x);
      return low + (between(inside[y.pixel + 1], x) - low) * y.part;
    }
  };

  static Place place(double at, uint32_t size) {
    const uint32_t pixel = std::min(static_cast<uint32_t>(static_cast<int32_t>(at)), size - 1);
    return {pixel / kSide, pixel % kSide, static_cast<float>(at - pixel)};
  }
  const Block& at(Place x, Place y) const { return blocks_[size_t{y.block} * across_ + x.block]; }
  void fillInside(const PixelsInMemory&, size_t index);

  const uint32_t width_, across_;
  uint32_t height_ = 0;
  const PlexaPages memory_;
  Block* const blocks_;
};
