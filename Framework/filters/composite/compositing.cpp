// The compositing operators over, in, out and atop, and the sum, product, minimum and maximum of two images.
#include "Velorin/image/full-alpha.h"
#include "filters/filter-kit.h"

namespace {

// Combines two images with a compositing kernel, one class for each operator. The classes written
// by VL_COMPOSITE supply two answers: which function makes the kernel, and whether an empty image
// leaves the other one as it is. The shared output() first uses the second answer as a shortcut,
// then runs the kernel, and finally limits the alpha of the operators that add light.
class _VLCompositeFilter : public VLFilter {
  VL_FILTER(_VLCompositeFilter, VLFilter, "5", "10.4",
            {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "What the ways to lay one picture over another have in common.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBackgroundImage);

  Ref<VLImage> output() override {
    if (emptyLeavesOther()) {
      // No kernel is needed where an empty image changes nothing. If both are empty, this line
      // returns the background, which is empty too. As the null check comes later, an empty image
      // beside a null one gives null here, the same as there.
      if (inputImage == VLImage::emptyImage()) return inputBackgroundImage;
      if (inputBackgroundImage == VLImage::emptyImage()) return inputImage;
    }
    // A pointer to the function that makes the kernel, not the kernel itself. It can be compared
    // with other such functions below, and the kernel is made after the null checks.
    Kernel* const blend = kernel();
    // Unlike the blend modes, which pass the remaining image through, an operator gives null when
    // either image is absent.
    if (!inputImage || !inputBackgroundImage || !blend) return nullptr;
    const auto result = blend()->applyWithForeground(inputImage, inputBackgroundImage);
    // An opaque image stays opaque when light is added to it. The kernels alone would give it an alpha of 2.
    const bool addsLight = blend == VLBlendKernel::componentAdd || blend == VLBlendKernel::plusLighter;
    return addsLight ? withFullAlphaAtMost(result) : result;
  }
  using Kernel = Ref<VLBlendKernel>();
  virtual Kernel* kernel() const { return nullptr; }
  // True suits an operator for which an empty image is neutral, as in a sum. With source in, an
  // empty background has to clear the picture, so the shortcut would give a wrong result.
  virtual bool emptyLeavesOther() const { return false; }
};

#define VL_COMPOSITE(Self, kernelName, leavesOther, sentence, ...)                   \
  class Self final : public _VLCompositeFilter {                                     \
    VL_FILTER(Self, _VLCompositeFilter, __VA_ARGS__ __VA_OPT__(, ).about = sentence) \
    Kernel* kernel() const override { return VLBlendKernel::kernelName; }            \
    bool emptyLeavesOther() const override { return leavesOther; }                   \
  };
// The base's categories with TavrinPrivate added and HighDynamicRange left out.
#define VL_PRIVATE_CATEGORIES \
  .categories = {CompositeOperation, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn, TavrinPrivate}
VL_COMPOSITE(VLSourceOverCompositing, sourceOver, true, "Lays the picture over the background.")
VL_COMPOSITE(VLSourceInCompositing, sourceIn, false, "Keeps the picture where the background is opaque.")
VL_COMPOSITE(VLSourceOutCompositing, sourceOut, false, "Keeps the picture where the background is clear.")
VL_COMPOSITE(
    VLSourceAtopCompositing, sourceAtop, false,
    "Lays the picture over the background, within the background's shape. The extent covers both, and is clear "
    "around that shape.")
VL_COMPOSITE(VLAdditionCompositing, componentAdd, true,
             "Adds picture and background in all four channels. Alpha is at most 1.")
VL_COMPOSITE(VLMultiplyCompositing, componentMultiply, false, "Multiplies picture and background in all four channels.")
VL_COMPOSITE(VLMinimumCompositing, componentMin, false,
             "Takes the lesser of picture and background in all four channels.")
VL_COMPOSITE(VLMaximumCompositing, componentMax, false,
             "Takes the greater of picture and background in all four channels.")
VL_COMPOSITE(VLPlusDarkerCompositing, plusDarker, true, "Adds the darkness of picture and background.",
             VL_PRIVATE_CATEGORIES)
VL_COMPOSITE(VLPlusLighterCompositing, plusLighter, true, "Adds the light of picture and background.",
             VL_PRIVATE_CATEGORIES)

}  // namespace
