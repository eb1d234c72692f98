#pragma once
#include "Velorin/VLKernel.h"

// Computes where its image is read. The image is no argument of the kernel.
class VLWarpKernel : public VLKernel {
  BW_CLASS(VLWarpKernel)
  VLWarpKernel() = default;
  static Ref<VLWarpKernel> kernelWithString(std::string_view text);  // nil when the first kernel is of another kind
  static Ref<VLWarpKernel> kernelWithFunctionName(std::string_view name, const Ref<BWObject>& library,
                                                  const Ref<BWDictionary>& options = nullptr, Ref<BWError>* = nullptr);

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

 protected:
  using VLKernel::VLKernel;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
};
