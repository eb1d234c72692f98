// Which pixels of what a kernel makes no edge has faded.
#include <algorithm>

#include "image/edge-pixels.h"
#include "image/kernel-images.h"

namespace VL {

// Whether a pixel of the result is made of the one at its place there.
bool KernelImage::reads_pixel_by_pixel(int32_t i) const {
  const LXRect pixel{drawn_.x, drawn_.y, 1, 1};
  return child_type_is_image(i) && (!roi_ || LXRectEqualToRect(roi_(i, pixel), pixel));
}

LXRect KernelImage::unfaded_by_children() const {
  LXRect result = LXRectInfinite;
  if (alphaOne_ || LXRectIsInfinite(drawn_)) return result;
  for (int32_t i = 0; i < child_count() && !(i > 0 && kernel_->preserves_alpha()); ++i)
    if (const LXRect r = unfaded_by(*child(i), drawn_); !LXRectIsInfinite(r) && reads_pixel_by_pixel(i))
      result = LXRectIntersection(result, r);
  return result;
}

}  // namespace VL
