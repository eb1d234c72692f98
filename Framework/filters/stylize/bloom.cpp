// Spreads the bright or the dark parts of an image into their surroundings.
#include "core/host.h"
#include "filters/filter-kit.h"
#include "filters/stylize/bloom.vlkl.h"

namespace {

// Blurs the image and has a kernel mix the blur with the original. Derived filters choose only
// that kernel.
class Haze : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10.0, .min = 0.0, .sliderMin = 0.0, .sliderMax = 100.0,
           .identity = 0.0, .about = "The standard deviation of the blur, in pixels.");
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 0.5, .min = 0.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .identity = 0.0);

  Ref<BWDictionary> customAttributes() const override {
    // Where this applies, the intensity is listed with a default of 1.0 instead of the 0.5
    // declared above.
    if (!VL::host().desktop || VL::host().current) return nullptr;
    return BWDictionary::of({{kVLInputIntensityKey, BWDictionary::of({{kVLAttributeDefault, 1.0}})}});
  }
  // Either value is enough: without a blur there is nothing to spread, and without intensity
  // nothing of it would show. output() then hands back the input itself.
  bool isIdentity() override { return inputRadius->doubleValue() < 0.16 || inputIntensity->doubleValue() < 0.001; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    // Not clamped, so the blur runs out beyond the border of the image. The union of both extents
    // below keeps this glow.
    const auto blurred = inputImage->imageByApplyingGaussianBlurWithSigma(inputRadius->doubleValue());
    return kernelImage(kernel(), LXRectUnion(blurred->extent(), inputImage->extent()),
                       {inputImage, blurred, inputIntensity});
  }

 private:
  virtual const VL::ColorKernel& kernel() const = 0;
};

// Shares everything but the kernel with VLGloom, so a change to the inputs or to output() in the
// base class affects both.
class VLBloom final : public Haze {
  VL_FILTER(VLBloom, VLFilter, "6", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Lets the bright parts of a picture glow into their surroundings.")
  const VL::ColorKernel& kernel() const override { return VL::_bloom; }
};

class VLGloom final : public Haze {
  VL_FILTER(VLGloom, VLFilter, "6", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Lets the dark parts of a picture spread and dull its highlights.")
  const VL::ColorKernel& kernel() const override { return VL::_gloom; }
};

}  // namespace
