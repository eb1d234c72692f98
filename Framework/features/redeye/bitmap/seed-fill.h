// Flood fills: regions of 4-connected pixels around a seed that the test `belongs(x, y)` accepts. The test is only
// asked about pixels inside the mask whose bit is still clear.
#pragma once
#include <utility>
#include <vector>

#include "redeye/bitmap/bitmask-measures.h"
#include "redeye/bitmap/complaint.h"

namespace VL::RedEye {

template <class Test>
class SpanFill {
 public:
  SpanFill(Bitmask& mask, Test belongs) : mask_(mask), belongs_(belongs) {}

  bool accepts(int32_t x, int32_t y) const { return !mask_.at(x, y, true) && belongs_(x, y); }

  // Sets the widest run of accepted pixels through (x, y), which isn't tested itself. Returns the run's right end.
  int32_t addSpan(int32_t x, int32_t y) {
    Span span{y, x, x};
    while (accepts(span.left - 1, y)) span.left--;
    while (accepts(span.right + 1, y)) span.right++;
    for (x = span.left; x <= span.right; x++) mask_.set(x, y);
    pending_.push_back(span);
    return span.right;
  }

  // Grows the region from the spans as far as it goes. Returns the bounding box of all that was set.
  BitmapRect finish() {
    BitmapRect around{mask_.height(), 0, mask_.width(), 0};
    while (!pending_.empty()) {
      const Span span = pending_.back();
      pending_.pop_back();
      around = unionBitmapRects(around, makeBitmapRect(span.left, span.row, span.right + 1, span.row + 1));
      for (const int32_t y : {span.row - 1, span.row + 1})
        for (int32_t x = span.left; x <= span.right; x++)
          if (accepts(x, y)) x = addSpan(x, y) + 1;
    }
    return around;
  }

 private:
  struct Span {
    int32_t row, left, right;  // both ends are inclusive
  };
  Bitmask& mask_;
  Test belongs_;
  std::vector<Span> pending_;
};

// Replaces the mask by the region around the seed. The seed itself isn't tested. Returns false and leaves the mask as
// it is if the seed lies outside.
template <class Test>
bool seedFill(Bitmask& mask, int32_t x, int32_t y, Test belongs) {
  if (!mask.bounds().contains(x, y)) {
    complain("seedFill: seed is outside bitmask");
    return false;
  }
  mask.clear();
  SpanFill fill(mask, belongs);
  fill.addSpan(x, y);
  fill.finish();
  return true;
}

// Continues to grow the region at the seed, for a test that accepts more than before.
template <class Test>
void incrementalSeedFill(Bitmask& mask, int32_t seedX, int32_t seedY, Test belongs) {
  const BitmapRect r = insetBitmapRect(bitmaskBoundingBitmapRectWithSeedPoint(mask, seedX, seedY), -1, -1);
  SpanFill fill(mask, belongs);
  for (int32_t y = r.minrow; y < r.maxrow; y++)
    for (int32_t x = r.mincol; x < r.maxcol; x++)
      if (!mask.at(x, y, true) && setNeighbours(mask, x, y) && belongs(x, y)) fill.addSpan(x, y);
  fill.finish();
}

// Calls f(component, rectangle) for each region of a mask, in the order of their first pixels. The mask that `f` gets
// holds that region alone; the work for each stays within its rectangle.
template <class F>
void forEachComponent(Bitmask rest, F f) {
  Bitmask component(rest.width(), rest.height());
  SpanFill fill(component, [&](int32_t x, int32_t y) { return rest.at(x, y); });
  rest.forEachSetBit(rest.bounds(), [&](int32_t seedX, int32_t seedY) {
    if (!rest.at(seedX, seedY)) return;
    fill.addSpan(seedX, seedY);
    const BitmapRect around = fill.finish();
    f(std::as_const(component), around);
    component.forEachSetBit(around, [&](int32_t x, int32_t y) {
      rest.set(x, y, false);
      component.set(x, y, false);
    });
  });
}

}  // namespace VL::RedEye
