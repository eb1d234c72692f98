#pragma once
#include "Velorin/VLKernel.h"

// Computes, for each pixel, the position at which the input image is read. That image is no argument of the kernel
// function.
class VLWarpKernel : public VLKernel {
  BW_CLASS(VLWarpKernel)
  VLWarpKernel() = default;
  // Nil if the first kernel of the text, or the function of that name in `functions`, isn't a warp kernel.
  static Ref<VLWarpKernel> kernelWithString(std::string_view text, const Ref<BWData>& functions = nullptr);
  static Ref<VLWarpKernel> cachedKernelWithString(std::string_view text);
  VL_KERNELS_FROM_LIBRARIES(VLWarpKernel)

  Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Ref<VLImage>& inputImage,
                               const Arguments&) const;
  // Not supported: the arguments lack the image to warp.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Arguments&,
                               const Ref<BWDictionary>& options = nullptr) const override;

  // Can't be changed: a warp moves pixels, and doesn't change their colours.
  bool perservesAlpha() const override { return false; }
  void setPerservesAlpha(bool) override {}
  bool preservesRange() const override { return true; }
  void setPreservesRange(bool) override {}
  bool canReduceOutputChannels() const override { return true; }
  void setCanReduceOutputChannels(bool) override {}

  // Estimates the region of interest: the rectangle of the input image that is needed to compute `extent`, from 16 × 16
  // positions. Null if it can't be estimated. With VL_AUTOTEST_ROI=1 each application compares its callback with this,
  // for the extent and for parts of it, and logs if the callback returns too little.
  LXRect autogenerateROI(const Arguments&, const LXRect& extent) const;

 protected:
  using VLKernel::VLKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
};
