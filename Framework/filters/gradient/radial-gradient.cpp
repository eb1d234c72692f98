// Gradients by the distance from a point. If the outer colour is transparent, the extent ends with the ramp.
#include <cmath>

#include "filters/geometry/warp-geometry.h"
#include "filters/gradient/radial-gradient.vlkl.h"

namespace {

// Turns the distance from a centre into a place on a straight ramp between two colours. Either
// radius may be the larger, so the second colour can also lie inside the first.
class VLRadialGradient final : public VLFilter {
  VL_FILTER(VLRadialGradient, VLFilter, "5", "10.4", {Gradient, Video, StillImage, HighDynamicRange, BuiltIn},
            "Goes evenly from one colour on a circle to another on a second circle around the same point.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius0, .type = Distance, .def = 5, .min = 0, .sliderMin = 0, .sliderMax = 800,
           .about = "The radius of the circle that has the first colour.");
  VL_INPUT(BWNumber, inputRadius1, .type = Distance, .def = 100, .min = 0, .sliderMin = 0, .sliderMax = 800,
           .about = "The radius of the circle that has the second colour.");
  VL_INPUT(VLColor, inputColor0, .def = {1, 1, 1});
  VL_INPUT(VLColor, inputColor1, .def = {0, 0, 0});

  Ref<VLImage> output() override {
    const double alpha0 = alphaOf(inputColor0.object()), alpha1 = alphaOf(inputColor1.object());
    // Two clear colours have nothing to show, so there is no image at all.
    if (alpha0 == 0 && alpha1 == 0) return nullptr;
    double r0 = inputRadius0->floatValue(), r1 = inputRadius1->floatValue();
    constexpr double kNarrowestRamp = 0.001;
    // Lowers the smaller radius, so that the difference below can't be zero and the order of the
    // circles stays. Two radii of 5 become 4.999 and 5: a hard edge with the first colour inside.
    if (std::fabs(r0 - r1) < kNarrowestRamp) (r0 > r1 ? r1 : r0) -= kNarrowestRamp;

    const LXPoint center = inputCenter->LXPointValue();
    // The outer colour is the one with the larger radius, which may be the first.
    const bool ends = (r0 > r1 ? alpha0 : alpha1) == 0;
    // Distance * slope - r0 * slope is 0 at r0 and 1 at r1: with 5 and 100, a distance of 52.5
    // gives 0.5. The slope is negative where r0 is larger.
    const double slope = reciprocal(r1 - r0);
    return kernelImage(VL::_radialGradient,
                       ends ? squareAround(center, std::max(0.0, std::fmax(r0, r1))) : LXRectInfinite,
                       {vec(center.x, center.y, slope, -r0 * slope), inputColor0, inputColor1},
                       {{kVLImageAlphaOne, alpha0 == 1 && alpha1 == 1}});
  }
};

class VLGaussianGradient final : public VLFilter {
  VL_FILTER(VLGaussianGradient, VLFilter, "5", "10.4", {Gradient, Video, StillImage, HighDynamicRange, BuiltIn},
            "Goes along a bell curve from one colour in a point to another on a circle around it.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 800);
  VL_INPUT(VLColor, inputColor0, .def = {1, 1, 1}, .about = "The colour in the centre.");
  VL_INPUT(VLColor, inputColor1, .def = {0, 0, 0, 0}, .about = "The colour from the radius on.");

  Ref<VLImage> output() override {
    const double radius = inputRadius->floatValue();
    const auto outer = colorOf(inputColor1.object());
    // The negated comparison also catches a radius that is not a number. This comes before the
    // test for clear colours, so a tiny radius gives an image even then.
    if (!(radius >= 0.01)) return VLImage::imageWithColor(outer);
    if (alphaOf(inputColor0.object()) == 0 && outer->alpha() == 0) return nullptr;

    const LXPoint center = inputCenter->LXPointValue();
    // All four components must be zero here. An outer colour with alpha 0 but red 1 keeps the
    // infinite extent.
    const bool ends = outer->red() == 0 && outer->green() == 0 && outer->blue() == 0 && outer->alpha() == 0;
    return kernelImage(VL::_gaussianGradient, ends ? squareAround(center, radius) : LXRectInfinite,
                       {vec(center.x, center.y, 1 / radius), inputColor0, inputColor1});
  }
};

}  // namespace
