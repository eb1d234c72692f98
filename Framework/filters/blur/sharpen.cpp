/*
 * Sharpens by setting a picture against its own Gaussian blur, in two variants. Both return the
 * input unchanged when isIdentity finds the radius or the strength too small to matter; otherwise
 * a kernel combines picture, blur and strength within the picture's extent. The two differ in what
 * surrounds the picture while it is blurred, and the unsharp mask also offers the kernel bank's
 * form of itself.
 */
#include <cmath>

#include "filters/blur/blur-processors.h"
#include "filters/blur/sharpen.vlkl.h"

namespace {

class VLSharpenLuminance final : public VLFilter {
  VL_FILTER(VLSharpenLuminance, VLFilter, "6", "10.4", {Sharpen, Video, StillImage, BuiltIn},
            "Sharpens fine detail, up to the edges of the picture.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 0.4, .sliderMin = 0, .sliderMax = 2, .identity = 0);
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 1.69, .sliderMin = 0, .sliderMax = 20, .identity = 0,
           .about = "The standard deviation of the blur, in pixels.");

  bool isIdentity() override {
    // The magnitude counts, since the sharpness has no lower limit: -0.4 still acts, while 0.0005
    // doesn't. A negative radius counts as none.
    return std::fabs(static_cast<double>(inputSharpness->floatValue())) <= 0.001 || inputRadius->floatValue() < 0.16;
  }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    // Clamped first, so that near the border the blur averages repeated border pixels and not
    // clear ones, which would pass for detail.
    const auto blurred =
        inputImage->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(inputRadius->floatValue());
    return kernelImage(VL::_sharpenLuminance, inputImage->extent(), {inputImage, blurred, inputSharpness});
  }
};

class VLUnsharpMask final : public VLFilter {
  VL_FILTER(VLUnsharpMask, VLFilter, "6", "10.4", {Sharpen, Video, StillImage, BuiltIn},
            "Sharpens by adding the difference from a blurred copy.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 2.5, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .identity = 0, .about = "The radius of that blur, in pixels.");
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 0.5, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .identity = 0);

  bool isIdentity() override { return inputRadius->doubleValue() < 0.16 || inputIntensity->doubleValue() < 0.001; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    // Nothing is clamped here, so near the border the blur mixes in the clear surroundings.
    const auto blurred = inputImage->imageByApplyingGaussianBlurWithSigma(inputRadius->doubleValue());
    // The intermediate makes later transforms interpolate sharpened pixels, as after the kernel bank, instead of
    // sharpening interpolated ones.
    return withBankForm(
        kernelImage(VL::_unsharpmask, inputImage->extent(), {inputImage, blurred, inputIntensity})
            ->_imageByRenderingToIntermediate(),
        [&] { return bankUnsharpMask(inputImage, inputRadius->doubleValue(), inputIntensity->doubleValue()); });
  }
};

}  // namespace
