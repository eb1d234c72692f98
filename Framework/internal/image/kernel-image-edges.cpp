// Where what a kernel makes ends, if its pictures end between pixels.
#include <algorithm>

#include "image/edge-pixels.h"
#include "image/kernel-images.h"

namespace VL {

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

LXRect KernelImage::unfaded_by_children() const {
  LXRect result = LXRectInfinite;
  if (alphaOne_ || LXRectIsInfinite(drawn_)) return result;
  for (int32_t i = 0; i < child_count() && !(i > 0 && kernel_->preserves_alpha()); ++i)
    if (const LXRect r = unfaded_by(*child(i), drawn_); !LXRectIsInfinite(r) && reads_pixel_by_pixel(i))
      result = LXRectIntersection(result, r);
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
