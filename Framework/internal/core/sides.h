// Computes rectangles one axis at a time.
#pragma once
#include "core/geometry.h"

namespace VL {

struct Side {
  double from, to;
};

// Calls `side` with the horizontal sides of all rectangles, then with the vertical ones. It returns those of the
// result.
template <class Function, class... Rects>
LXRect by_sides(Function&& side, const Rects&... rects) {
  const Side x = side(Side{LXRectGetMinX(rects), LXRectGetMaxX(rects)}...);
  const Side y = side(Side{LXRectGetMinY(rects), LXRectGetMaxY(rects)}...);
  return {x.from, y.from, x.to - x.from, y.to - y.from};
}

}  // namespace VL
