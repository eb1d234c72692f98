#pragma once
#include "Velorin/VLKernel.h"

// Computes each pixel from the pixels of its images at the same position, and from other arguments. An image of one
// pixel can stand for a colour.
class VLColorKernel : public VLKernel {
  BW_CLASS(VLColorKernel)
  VLColorKernel() = default;
  // Nil if the first kernel of the text, or the function of that name in `functions`, isn't a colour kernel.
  static Ref<VLColorKernel> kernelWithString(std::string_view text, const Ref<BWData>& functions = nullptr);
  static Ref<VLColorKernel> cachedKernelWithString(std::string_view text);
  VL_KERNELS_FROM_LIBRARIES(VLColorKernel)

  // The options can also have kVLImageContentHeadroom.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const Arguments&,
                               const Ref<BWDictionary>& options = nullptr) const;
  // Ignores the region of interest callback: a colour kernel reads its images only at the pixel's own position.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Arguments&,
                               const Ref<BWDictionary>& options = nullptr) const override;

 protected:
  using VLKernel::VLKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
};
