// Darkens or brightens an image towards its edges.
#include <algorithm>
#include <cmath>

#include "filters/color/vignette.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Brightens or darkens pixels by their distance from a centre. Both filters hand the image back
// while the intensity is within 0.01 of zero, and otherwise pack a few numbers for a kernel that
// runs over the image's own extent. The first derives its circle from the image's middle and
// shorter side, so it needs a finite extent; the second takes centre and radius from its inputs
// and doesn't look at the size.
class VLVignette final : public VLFilter {
  VL_FILTER(
      VLVignette, VLFilter, "5", "10.9", {ColorEffect, Video, Interlaced, StillImage, HighDynamicRange, BuiltIn},
      "Darkens or brightens a picture towards its corners, in a circle. From an intensity of 0.5 on, the ends of a "
      "panorama are black.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 1, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 2,
           .about = "How far inwards the effect reaches.");

  bool isIdentity() override { return std::fabs(inputIntensity->doubleValue()) < 0.01; }
  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    if (!inputImage || isIdentity() || isEndless(*this, inputImage)) return inputImage;
    const double radius = within(inputRadius->doubleValue(), 0, 2);
    // The clamped radius keeps the factor between 1 and 2, so a larger radius brings this distance
    // inwards. For 400 by 300 pixels and a radius of 1 it is 3 * 0.5 * 300 = 450.
    const double black = (4 - radius) * 0.5 * std::min(e.width, e.height);
    return kernelImage(
        VL::_vignette, inputImage->extent(),
        {inputImage, vec(LXRectGetMidX(e), LXRectGetMidY(e), 2 * inputIntensity->doubleValue(), 1 / (black * black))});
  }
};

class VLVignetteEffect final : public VLFilter {
  VL_FILTER(VLVignetteEffect, VLFilter, "7", "10.9",
            {ColorEffect, Video, Interlaced, StillImage, HighDynamicRange, BuiltIn},
            "Darkens or brightens a picture outside a circle.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 150, .min = 0, .sliderMin = 0, .sliderMax = 2000,
           .about = "The radius of the circle, in pixels.");
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 1, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputFalloff, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How soft the circle's edge is.");

  bool isIdentity() override { return std::fabs(inputIntensity->doubleValue()) < 0.01; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const double intensity = within(inputIntensity->doubleValue(), -1, 1);
    const double falloff = within(inputFalloff->doubleValue(), 0, 1);
    // The lower bound keeps 1 / radius finite: a radius of 0 is passed as 1000.
    const double radius = within(inputRadius->doubleValue(), 0.001, 1e30);
    // The sign of the intensity picks the kernel, so just its size is passed. A falloff of 0 gives
    // 0.5 and 1, a falloff of 1 gives -0.5 and 1/3.
    return kernelImage(intensity >= 0 ? VL::_vignetteeffect : VL::_vignetteeffectneg, inputImage->extent(),
                       {inputImage, vec(inputCenter->X(), inputCenter->Y()),
                        vec(1 / radius, 0.5 - falloff, 1 / (1 + 2 * falloff), std::fabs(intensity))});
  }
};

}  // namespace
