#pragma once
#include "Velorin/VLKernel.h"

// Computes a pixel from those of its images at the same place, and from values. An image of a single pixel may stand
// for a colour.
class VLColorKernel : public VLKernel {
  BW_CLASS(VLColorKernel)
  VLColorKernel() = default;
  // Nil when the first kernel, or its function in the library, is of another kind.
  static Ref<VLColorKernel> kernelWithString(std::string_view text, const Ref<BWData>& functions = nullptr);
  static Ref<VLColorKernel> cachedKernelWithString(std::string_view text);
  VL_KERNELS_FROM_LIBRARIES(VLColorKernel)

  // Also takes kVLImageContentHeadroom.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const Arguments&,
                               const Ref<BWDictionary>& options = nullptr) const;
  // The callback is not needed, and ignored.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Arguments&,
                               const Ref<BWDictionary>& options = nullptr) const override;

 protected:
  using VLKernel::VLKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
};
