// The sum of any box of a picture, in a few steps whatever its size. A table of floats would drown a small box in the
// sums of millions of pixels before it; so this one has floats only within small blocks, and doubles for what lies to
// the left of each block and below it.
#pragma once
#include <bit>

#include "Plexa/Pages.h"
#include "filters/processor-pixels.h"

class SummedAreas {
 public:
  // Room for pictures of that width, and at most that height.
  SummedAreas(size_t width, size_t height);
  explicit operator bool() const { return blocks_; }  // false without the memory
  void fill(const PixelsInMemory&);

  // A place along one side: so many whole pixels from the lower left corner, and a part of the next.
  struct Place {
    uint32_t block, pixel;
    float part;
  };
  // From 0 up to the width, or the height.
  Place column(double x) const { return place(x, width_); }
  Place row(double y) const { return place(y, height_); }

  VL_INLINE vec4 sum(Place left, Place bottom, Place right, Place top) const {
    const Block &ll = at(left, bottom), &lr = at(right, bottom), &ul = at(left, top), &ur = at(right, top);
    Floats sum = (ur.upTo(right, top) - ul.upTo(left, top)) - (lr.upTo(right, bottom) - ll.upTo(left, bottom));
    // Within one column or row of blocks these cancel out.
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

  // Entries stand where pixels meet, also all around the block, so that no reading needs a second one.
  struct Block {
    Floats inside[kSide + 1][kSide + 1];  // from the block's corner
    Doubles left[kSide + 1];              // of the block's rows, up to its left edge
    Doubles below[kSide + 1];             // from the picture's corner, up to the block's lower edge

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
