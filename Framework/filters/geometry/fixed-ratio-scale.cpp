// Scales down to no less than half the size, in one pass for each axis. The edges of the image stay opaque.
#include "core/geometry.h"
#include "filters/geometry/fixed-ratio-scale.vlkl.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// `outset` is how many pixels of the image the kernels read on each side.
Ref<VLImage> reduced(const Ref<VLImage>& image, double scale, int outset, const VL::GeneralKernel& horizontal,
                     const VL::GeneralKernel& vertical, const Arguments& parameters = {}) {
  if (!image) return nullptr;
  // Clamping lets the kernels read repeated edge pixels beyond the border; transparent ones would
  // make the edges fade. The passes take the outset in pixels of the result, hence the factor: 5
  // pixels at half size become 2.5.
  const auto narrow =
      scaled(image->imageByClampingToExtent(), horizontal, ScalingPass::horizontal(scale, outset * scale), parameters);
  // The narrowed image is still infinite, so the crop is computed from the extent of the original
  // one.
  return scaled(narrow, vertical, ScalingPass::vertical(scale, outset * scale), parameters)
      ->imageByCroppingToRect(scaledPixels(image->extent(), scale, scale));
}

class VLTPWPercent : public VLFilter {
  VL_FILTER(VLTPWPercent, VLFilter, "12", "10.14", {GeometryAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Reduces a picture by a fixed ratio, with weights that are made for that ratio.")
  VL_INPUT(VLImage, inputImage);
};

// `percent` is pasted into the names of the class and of both kernels, so it must be a bare number
// for which such kernels exist. The scale is passed separately because the name may be rounded: 66
// stands for 2/3.
#define FIXED_RATIO(percent, scale, outset)                                                            \
  class VLTPW##percent##Percent final : public VLTPWPercent {                                          \
    VL_FILTER(VLTPW##percent##Percent, VLTPWPercent, "12", "10.14",                                    \
              {GeometryAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},                         \
              "Reduces a picture to " #percent " percent, with weights that are made for that ratio.") \
    Ref<VLImage> output() override {                                                                   \
      return reduced(inputImage, scale, outset, VL::_TPWh##percent, VL::_TPWv##percent);               \
    }                                                                                                  \
  };
FIXED_RATIO(50, 0.5, 5)
FIXED_RATIO(60, 0.6, 4)
FIXED_RATIO(66, 2.0 / 3, 4)
FIXED_RATIO(75, 0.75, 4)
FIXED_RATIO(80, 0.8, 4)

class VLTavrinPellwrightScale final : public VLFilter {
  VL_FILTER(VLTavrinPellwrightScale, VLFilter, "12", "10.14",
            {GeometryAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Reduces a picture with a sharp filter down to half its size, and scales it as Lanczos does otherwise.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0.05, .sliderMax = 1,
           .identity = 1);

  Ref<VLImage> output() override {
    const double scale = inputScale->doubleValue();
    // The range is tested in float, so a double such as 0.49999999 counts as 0.5 and still takes
    // the sharp path, while 0.999999999 counts as 1 and does not. The kernels get the source
    // pixels per result pixel, which is 1.25 for a scale of 0.8.
    if (const float s = inputScale->floatValue(); s >= 0.5f && s < 1)
      return reduced(inputImage, scale, 6, VL::_tpwDownH, VL::_tpwDownV, {1 / scale});
    // Reached for a scale of 1 and for those below half, where the outset of 6 pixels would no
    // longer be enough for a kernel that widens with the reduction.
    return inputImage->imageByApplyingFilter("VLLanczosScaleTransform",
                                             {{kVLInputScaleKey, scale}, {kVLInputAspectRatioKey, 1.0}});
  }
};

}  // namespace
