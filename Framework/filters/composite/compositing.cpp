// One image over, in, out of or atop another, and their sums, products, minima and maxima.
#include "filters/filter-kit.h"

namespace {

class _VLCompositeFilter : public VLFilter {
  VL_FILTER(_VLCompositeFilter, VLFilter, "5", "10.4",
            {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBackgroundImage);

  Ref<VLImage> output() override {
    if (emptyLeavesOther()) {
      if (inputImage == VLImage::emptyImage()) return inputBackgroundImage;
      if (inputBackgroundImage == VLImage::emptyImage()) return inputImage;
    }
    if (!inputImage || !inputBackgroundImage) return nullptr;
    return kernel()->applyWithForeground(inputImage, inputBackgroundImage);
  }
  virtual Ref<VLBlendKernel> kernel() const { return nullptr; }
  virtual bool emptyLeavesOther() const { return false; }
};

#define VL_COMPOSITE(Self, kernelName, leavesOther, ...)                               \
  class Self final : public _VLCompositeFilter {                                       \
    VL_FILTER(Self, _VLCompositeFilter __VA_OPT__(, ) __VA_ARGS__)                     \
    Ref<VLBlendKernel> kernel() const override { return VLBlendKernel::kernelName(); } \
    bool emptyLeavesOther() const override { return leavesOther; }                     \
  };
#define VL_PRIVATE_CATEGORIES \
  .categories = {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn, TavrinPrivate}
VL_COMPOSITE(VLSourceOverCompositing, sourceOver, true)
VL_COMPOSITE(VLSourceInCompositing, sourceIn, false)
VL_COMPOSITE(VLSourceOutCompositing, sourceOut, false)
VL_COMPOSITE(VLSourceAtopCompositing, sourceAtop, false)
VL_COMPOSITE(VLAdditionCompositing, componentAdd, true)
VL_COMPOSITE(VLMultiplyCompositing, componentMultiply, false)
VL_COMPOSITE(VLMinimumCompositing, componentMin, false)
VL_COMPOSITE(VLMaximumCompositing, componentMax, false)
VL_COMPOSITE(VLPlusDarkerCompositing, plusDarker, true, VL_PRIVATE_CATEGORIES)
VL_COMPOSITE(VLPlusLighterCompositing, plusLighter, true, VL_PRIVATE_CATEGORIES)

}  // namespace
