#include "image/edge-pixels.h"

namespace VL {

std::array<LXRect, 4> outermost_pixels(const LXRect& r) {
  const auto [x, y, width, height] = r;
  return {{{x, y, width, 1}, {x, y + height - 1, width, 1}, {x, y, 1, height}, {x + width - 1, y, 1, height}}};
}

// A picture that fades in the outermost pixels of a whole side may leave them see-through whatever is laid on it: a
// logo, a shadow, or an edited copy behind a mask.
LXRect unfaded_by(const Image& picture, const LXRect& drawn) {
  LXRect result = LXRectInfinite;
  const LXRect all = pixels_around(picture.extent()), whole = picture.whole_pixels();
  if (LXRectIsInfinite(all) || LXRectIsEmpty(whole) || LXRectEqualToRect(whole, all)) return result;
  const auto [x, y, width, height] = drawn;
  const std::array<LXRect, 4> sides = outermost_pixels(drawn), without = {{{x, whole.y, width, y + height - whole.y},
                                                                           {x, y, width, LXRectGetMaxY(whole) - y},
                                                                           {whole.x, y, x + width - whole.x, height},
                                                                           {x, y, LXRectGetMaxX(whole) - x, height}}};
  for (size_t side = 0; side < sides.size(); ++side)
    if (LXRectContainsRect(all, sides[side]) && !LXRectIntersectsRect(whole, sides[side]))
      result = LXRectIntersection(result, without[side]);
  return result;
}

}  // namespace VL
