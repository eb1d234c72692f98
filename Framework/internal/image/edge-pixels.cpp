#include "image/edge-pixels.h"

namespace VL {

LXRect opaque_area_over(const Image& picture, const LXRect& drawn) {
  const LXRect all = pixels_around(picture.extent()), whole = picture.whole_pixels();
  if (LXRectIsInfinite(drawn) || LXRectIsInfinite(all) || LXRectIsEmpty(whole) || LXRectEqualToRect(whole, all))
    return LXRectInfinite;
  const double x = all.x == drawn.x ? whole.x : drawn.x, y = all.y == drawn.y ? whole.y : drawn.y;
  const double right = LXRectGetMaxX(LXRectGetMaxX(all) == LXRectGetMaxX(drawn) ? whole : drawn),
               top = LXRectGetMaxY(LXRectGetMaxY(all) == LXRectGetMaxY(drawn) ? whole : drawn);
  return {x, y, right - x, top - y};
}

}  // namespace VL
