/*
 * Each side of the drawn rectangle is moved inwards where the picture ends in partly covered
 * pixels, and the results are intersected over the children.
 */
#include "image/edge-pixels.h"

namespace VL {

LXRect covered_area_over(const Image& picture, const LXRect& drawn) {
  const LXRect all = pixels_around(picture.extent()), whole = picture.whole_pixels();
  if (LXRectIsInfinite(drawn) || LXRectIsInfinite(all) || LXRectIsEmpty(whole) || LXRectEqualToRect(whole, all))
    return LXRectInfinite;
  // If the picture touches pixels 0 to 11 but fills 0 to 10, a drawn right side of 11 becomes 10,
  // while one of 8 stays.
  const double x = all.x == drawn.x ? whole.x : drawn.x, y = all.y == drawn.y ? whole.y : drawn.y;
  const double right = LXRectGetMaxX(LXRectGetMaxX(all) == LXRectGetMaxX(drawn) ? whole : drawn),
               top = LXRectGetMaxY(LXRectGetMaxY(all) == LXRectGetMaxY(drawn) ? whole : drawn);
  return {x, y, right - x, top - y};
}

LXRect covered_area_over_children(const Image& image, const LXRect& drawn, int32_t count) {
  LXRect result = LXRectInfinite;
  const LXRect pixel{drawn.x, drawn.y, 1, 1};
  // Children that read other positions, such as neighbours, don't count.
  for (int32_t i = 0; i < count; ++i)
    if (const LXRect r = covered_area_over(*image.child(i), drawn);
        !LXRectIsInfinite(r) && LXRectEqualToRect(image.roi_of_child(pixel, i), pixel))
      result = LXRectIntersection(result, r);
  return result;
}

}  // namespace VL
