// Colours as L*a*b*, and how far two images are apart in it.
#include "filters/color/known-headroom.h"
#include "filters/color/lab.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Converts between the working space and L*a*b*, and measures the distance between two images. The
// two converters mirror each other: one rescales after its conversion, the other before it, so the
// same inputNormalize must be set on both for a round trip. This helper serves both and hands a
// missing image on as nullptr instead of running the kernel.
Ref<VLImage> rescaled(const Ref<VLImage>& lab, const VL::ColorKernel& kernel) {
  return lab ? kernelImage(kernel, lab->extent(), {lab}) : nullptr;
}

class VLConvertRGBtoLab final : public VLFilter {
  VL_FILTER(VLConvertRGBtoLab, VLFilter, "16", "13.0",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Puts the L*, a* and b* of each colour into red, green and blue. White is D50, as in colour profiles.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputNormalize, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether L* up to 100, and a* and b* from -64 to 64, are given as 0 to 1.");

  Ref<VLImage> output() override {
    const auto lab = inputImage->imageByConvertingWorkingSpaceToLab();
    // In the normalized form an L* of 50 is 0.5, and so is an a* or b* of 0; without it, negative
    // a* and b* stay in the pixels.
    return inputNormalize->boolValue() ? rescaled(lab, VL::_LAB_normalize) : lab;
  }
};

class VLConvertLabToRGB final : public VLFilter {
  VL_FILTER(VLConvertLabToRGB, VLFilter, "16", "13.0",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Makes colours of an image that holds L*, a* and b* in red, green and blue, for a white of D50.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputNormalize, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether 0 to 1 stands for L* up to 100, and for a* and b* from -64 to 64.");

  Ref<VLImage> output() override {
    Ref<VLImage> lab = inputImage;
    // Has to come before the conversion, which expects L*, a* and b* in their own ranges.
    if (inputNormalize->boolValue()) lab = rescaled(lab, VL::_LAB_denormalize);
    return lab->imageByConvertingLabToWorkingSpace();
  }
};

class VLLabDeltaE final : public VLFilter {
  VL_FILTER(
      VLLabDeltaE, VLFilter, "11", "10.13", {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn},
      "Measures at each pixel how different two images look, by the CIE's formula of 1994: 1 is barely visible, 100 "
      "black against white. Alpha has the same numbers.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputImage2, .about = "The image to compare with.");

  Ref<VLImage> output() override {
    // A single missing image counts as an empty one, so the other is still measured against it.
    if (!inputImage && !inputImage2) return VLImage::emptyImage();
    const auto first = orEmpty(inputImage), second = orEmpty(inputImage2);
    // Both images go through the same space, so that equal numbers mean equal colours in the
    // kernel. The extended form keeps values below 0 and above 1.
    const auto linear = [](const Ref<VLImage>& image) {
      return image->imageByColorMatchingWorkingSpaceToColorSpace(
          LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
    };
    // The union covers places where just one of the images has pixels; there it is compared with
    // transparency. The result holds distances, not colours, so it is tagged with no colour space.
    return kernelImage(VL::_LabDeltaE, LXRectUnion(first->extent(), second->extent()), {linear(first), linear(second)},
                       upToWhite())
        ->imageByTaggingWithColorSpace(nullptr);
  }
};

}  // namespace
