#pragma once
#include "Velorin/VLKernel.h"

// Computes where its image is read. The image is no argument of the kernel.
class VLWarpKernel : public VLKernel {
  BW_CLASS(VLWarpKernel)
  VLWarpKernel() = default;
  // Nil when the first kernel, or its function in the library, is of another kind.
  static Ref<VLWarpKernel> kernelWithString(std::string_view text, const Ref<BWData>& functions = nullptr);
  static Ref<VLWarpKernel> cachedKernelWithString(std::string_view text);
  VL_KERNELS_FROM_LIBRARIES(VLWarpKernel)

  Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Ref<VLImage>& inputImage,
                               const Arguments&) const;
  // Refused: there is no image.
  Ref<VLImage> applyWithExtent(const LXRect& extent, const ROICallback&, const Arguments&,
                               const Ref<BWDictionary>& options = nullptr) const override;

  // Colours stay what they are.
  bool perservesAlpha() const override { return false; }
  void setPerservesAlpha(bool) override {}
  bool preservesRange() const override { return true; }
  void setPreservesRange(bool) override {}
  bool canReduceOutputChannels() const override { return true; }
  void setCanReduceOutputChannels(bool) override {}

  // What the kernel reads of its image for the extent, estimated from 16 × 16 pixels; the null rectangle when that
  // can't be said. With VL_AUTOTEST_ROI=1 each application logs a callback that answers less, for all of the extent or
  // a piece of it.
  LXRect autogenerateROI(const Arguments&, const LXRect& extent) const;

 protected:
  using VLKernel::VLKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
};
