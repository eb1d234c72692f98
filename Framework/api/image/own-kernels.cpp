/*
 * Wraps a colour kernel and its arguments as a new step of a recipe; clearing and padding are both
 * built on applied().
 */
#include "Velorin/image/own-kernels.h"

#include "api/image/image-kernels.vlkl.h"

Ref<VLImage> applied(const VL::ColorKernel& kernel, const LXRect& extent, VL::ObjectArray arguments, float headroom) {
  return VLImage::imageWithInternalRepresentation(
      make<VL::ColorKernelImage>(kernel, std::move(arguments), extent, nullptr, VL::KnownPixels{.headroom = headroom}));
}

Ref<VLImage> clearImage(const LXRect& extent) { return applied(VL::_clearer, extent, {}); }

Ref<VLImage> paddedTo(const Ref<VLImage>& image, const LXRect& extent) {
  // Without a common area no pixel of the image would show, so the result doesn't refer to it.
  if (LXRectIsEmpty(LXRectIntersection(image->extent(), extent))) return clearImage(extent);
  return applied(VL::_amidClear, extent, {image->_internalRepresentation()});
}
