// Finds the output pixels of a kernel that are made of partly covered pixels at its inputs' edges.
#include <algorithm>

#include "image/edge-pixels.h"
#include "image/kernel-images.h"

namespace VL {

// Whether each output pixel is made only of the pixel at the same position in input i.
bool KernelImage::reads_pixel_by_pixel(int32_t i) const {
  const LXRect pixel{drawn_.x, drawn_.y, 1, 1};
  return child_type_is_image(i) && (!roi_ || LXRectEqualToRect(roi_(i, pixel), pixel));
}

LXRect KernelImage::opaque_area_over_children() const {
  LXRect result = LXRectInfinite;
  if (alphaOne_ || LXRectIsInfinite(drawn_)) return result;
  for (int32_t i = 0; i < child_count() && !(i > 0 && kernel_->preserves_alpha()); ++i)
    if (const LXRect r = opaque_area_over(*child(i), drawn_); !LXRectIsInfinite(r) && reads_pixel_by_pixel(i))
      result = LXRectIntersection(result, r);
  return result;
}

}  // namespace VL
