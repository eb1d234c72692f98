// Where what a kernel makes ends, if its pictures end between pixels.
#include <algorithm>
#include <array>

#include "image/kernel-images.h"

namespace VL {

static std::array<LXRect, 4> outermost_pixels(const LXRect& r) {
  const auto [x, y, width, height] = r;
  return {{{x, y, width, 1}, {x, y + height - 1, width, 1}, {x, y, 1, height}, {x + width - 1, y, 1, height}}};
}

// Whether a pixel of the result is made of the one at its place there.
bool KernelImage::reads_pixel_by_pixel(int32_t i) const {
  const LXRect pixel{drawn_.x, drawn_.y, 1, 1};
  return child_type_is_image(i) && (!roi_ || LXRectEqualToRect(roi_(i, pixel), pixel));
}

// Pixels that are made of one each show no more than those do: where these are only partly a picture's, the result ends
// between pixels too. Of several pictures the one decides that reaches furthest.
LXRect KernelImage::extent_between_pixels() const {
  const auto fades = [&](size_t i) { return static_cast<const Image&>(*arguments_[i]).fades_at_edge(); };
  if (alphaOne_ || LXRectIsInfinite(drawn_) || std::ranges::none_of(inputs_, fades)) return drawn_;
  LXRect all = LXRectNull;
  for (int32_t i = 0; i < child_count() && !(kernel_->preserves_alpha() && !LXRectIsEmpty(all)); ++i) {
    if (!reads_pixel_by_pixel(i) || kernel_->is_guide(static_cast<int32_t>(inputs_[static_cast<size_t>(i)]))) continue;
    const LXRect extent = child(i)->extent();
    if (LXRectIsInfinite(extent)) continue;  // a colour, or the like, that is cut to the others
    all = LXRectUnion(all, child(i)->fades_at_edge() ? extent : pixels_around(extent));
  }
  all = LXRectIntersection(all, drawn_);
  return LXRectEqualToRect(pixels_around(all), drawn_) ? all : drawn_;
}

// A picture that fades in the outermost pixels of a whole side may leave them see-through whatever is laid on it: a
// logo, a shadow, or an edited copy behind a mask.
LXRect KernelImage::unfaded_by_children() const {
  LXRect result = LXRectInfinite;
  if (alphaOne_ || LXRectIsInfinite(drawn_)) return result;
  const std::array<LXRect, 4> sides = outermost_pixels(drawn_);
  for (int32_t i = 0; i < child_count() && !(i > 0 && kernel_->preserves_alpha()); ++i) {
    const LXRect all = pixels_around(child(i)->extent()), whole = child(i)->whole_pixels();
    if (LXRectIsInfinite(all) || LXRectIsEmpty(whole) || LXRectEqualToRect(whole, all) || !reads_pixel_by_pixel(i))
      continue;
    const auto [x, y, width, height] = drawn_;
    const std::array<LXRect, 4> without = {{{x, whole.y, width, y + height - whole.y},
                                            {x, y, width, LXRectGetMaxY(whole) - y},
                                            {whole.x, y, x + width - whole.x, height},
                                            {x, y, LXRectGetMaxX(whole) - x, height}}};
    for (size_t side = 0; side < sides.size(); ++side)
      if (LXRectContainsRect(all, sides[side]) && !LXRectIntersectsRect(whole, sides[side]))
        result = LXRectIntersection(result, without[side]);
  }
  return result;
}

// A bump or a twirl within a picture that ends between pixels leaves those as they were.
bool WarpKernelImage::leaves_edge_alone() const {
  if (!roi_ || !child_->fades_at_edge() || LXRectIsInfinite(drawn_) ||
      !LXRectEqualToRect(pixels_around(child_->extent()), drawn_))
    return false;
  return std::ranges::all_of(outermost_pixels(drawn_),
                             [&](const LXRect& side) { return LXRectEqualToRect(roi_(0, side), side); });
}

}  // namespace VL
