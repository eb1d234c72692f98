// A rod of glass above the image: straight with round ends, or bent into a ring.
#include "filters/distortion/lenses.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// An index of 0 or NaN becomes 0.0001, so the kernels get a positive number in any case.
double indexOfRefraction(const Ref<BWNumber>& input) { return within(input->floatValue(), 0.0001, INFINITY); }
// An index such as 1.0005 counts as 1, at which glass bends no light, and both filters then return
// their input.
bool refracts(double index) { return std::fabs(index - 1) >= 0.001; }

// Region of interest: pixels under the glass also need those at a distance of up to `reach`.
Region underGlass(const LXRect& glass, double reach) {
  // Only the part under the glass grows. With glass from x = 50 to 450 and a reach of 200, a
  // rectangle from 0 to 100 needs -150 to 300.
  return
      [=](int, const LXRect& r) { return LXRectUnion(r, LXRectInset(LXRectIntersection(r, glass), -reach, -reach)); };
}

class VLGlassLozenge final : public VLFilter {
  VL_FILTER(VLGlassLozenge, VLFilter, "9", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Shows the image through a rod of glass with round ends.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputPoint0, .type = Position, .def = {150, 150}, .about = "One end of the rod's axis.");
  VL_INPUT(VLVector, inputPoint1, .type = Position, .def = {350, 150}, .about = "The other end.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 100, .min = 0, .sliderMin = 0, .sliderMax = 1000,
           .identity = 100);
  VL_INPUT(BWNumber, inputRefraction, .type = Scalar, .def = 1.7, .min = 0, .sliderMin = 0, .sliderMax = 5,
           .identity = 1, .about = "The index of refraction of the glass.");

  Ref<VLImage> output() override {
    const double radius = inputRadius->floatValue(), index = indexOfRefraction(inputRefraction);
    // The radius test is written as a negation so that NaN ends here too.
    if (!inputImage || !inputPoint0 || !inputPoint1 || !(radius >= 0.001) || !refracts(index)) return inputImage;
    const LXPoint p0 = pointOf(inputPoint0), p1 = pointOf(inputPoint1);
    const double span = length(p1 - p0), levitation = 2 * radius, reach = 2 * radius;
    // The default ends and radius give x from 50 to 450 and y from 50 to 250.
    const LXRect glass = LXRectInset(boundsOf({p0, p1}), -radius, -radius);
    // The extent includes glass that lies outside the image. Ends that coincide give a zero
    // direction instead of 0 / 0. The region and the kernel get the same reach, so change it for
    // both together.
    return kernelImage(
        VL::_lozengeRefraction, LXRectUnion(inputImage->extent(), glass), underGlass(glass, reach),
        {inputImage, vec(p0), vec((p1 - p0) * (span > 0 ? 1 / span : 0)), span, radius, index, levitation, reach});
  }
};

class VLTorusLensDistortion final : public VLFilter {
  VL_FILTER(VLTorusLensDistortion, VLFilter, "9", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Shows the image through a ring of glass.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 160, .min = 0, .sliderMin = 0, .sliderMax = 500,
           .identity = 0, .about = "The outer radius of the ring.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 80, .min = 0, .sliderMin = 0, .sliderMax = 200, .identity = 0,
           .about = "The thickness of the ring.");
  VL_INPUT(BWNumber, inputRefraction, .type = Scalar, .def = 1.7, .min = 0, .sliderMin = 0, .sliderMax = 5,
           .identity = 1, .about = "The index of refraction of the glass.");

  Ref<VLImage> output() override {
    const double outer = inputRadius->floatValue(), width = inputWidth->floatValue();
    const double index = indexOfRefraction(inputRefraction);
    if (!inputImage || !(outer >= 0.001 && width >= 0.001) || !refracts(index)) return inputImage;
    // This comes after the identity test, so a missing centre gives nil only for a ring that would
    // refract. The lozenge returns its image when an end is missing.
    if (!inputCenter) return nullptr;
    const LXPoint center = pointOf(inputCenter);
    const double levitation = width, reach = 5 * width;
    const LXRect glass = squareAround(center, outer);
    // The kernel takes the radius of the ring's middle line and half its thickness: the defaults
    // of 160 and 80 give 120 and 40, with a reach of 400.
    return kernelImage(VL::_torusRefraction, LXRectUnion(inputImage->extent(), glass), underGlass(glass, reach),
                       {inputImage, vec(center), outer - width / 2, width / 2, index, levitation, reach});
  }
};

}  // namespace
