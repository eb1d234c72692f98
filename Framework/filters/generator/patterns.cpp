// Patterns of squares and stripes in two colours.
#include <algorithm>
#include <cmath>

#include "filters/filter-kit.h"
#include "filters/generator/patterns.vlkl.h"

namespace {

// NaN doesn't count as thin, since the comparison fails for it.
bool isThin(double width) { return std::fabs(width) <= 0.000001; }

// The edge between two colours: a ramp over the whole period at sharpness 0, nearly a step at 1.
Ref<VLVector> edge(double periods, double sharpness) {
  // std::clamp isn't defined for NaN, so that case is taken out first.
  const double s = std::isnan(sharpness) ? 0 : std::clamp(sharpness, 0.0, 1.0);
  // At sharpness 1 this is about 100000, at 0.5 about 2 and at 0 just under 1; the 1.00001
  // prevents a division by 0.
  const float k = static_cast<float>(1 / (1.00001 - s));
  // The factor and the offset give 0.5 for 0.25 whatever k is: the middle of the ramp stays put
  // while its steepness changes.
  return vec(periods, 2 * k, (1 - k) * 0.5f);
}

// Thin squares still go through the kernel, but with inputColor0 in both places, so the pattern
// vanishes into one colour.
class VLCheckerboardGenerator final : public VLFilter {
  VL_FILTER(VLCheckerboardGenerator, VLFilter, "5", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Fills the plane with squares of two colours.")
  VL_INPUT(VLVector, inputCenter, .type = Position, .def = {150, 150});
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 80, .sliderMin = 0, .sliderMax = 800,
           .about = "The side of a square, in pixels.");
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How hard the edges are.");
  VL_INPUT(VLColor, inputColor0, .def = {1, 1, 1});
  VL_INPUT(VLColor, inputColor1, .def = {0, 0, 0});

  Ref<VLImage> output() override {
    const double width = inputWidth->doubleValue();
    // 500000 is 1 / (2 · 0.000001), the value at the limit of isThin, so there is no division by a
    // width of 0.
    const double periods = isThin(width) ? 500000 : 1 / (2 * width);
    // This equals half a width: 80 gives 1/160 for the periods and a shift of 40.
    const double half = 0.25 / periods;  // shifts the pattern so that edges meet in the centre
    return kernelImage(VL::_checker, LXRectInfinite,
                       {vec(inputCenter->X() + half, inputCenter->Y() + half), inputColor0,
                        isThin(width) ? inputColor0 : inputColor1, edge(periods, inputSharpness->doubleValue())});
  }
};

class VLStripesGenerator final : public VLFilter {
  VL_FILTER(VLStripesGenerator, VLFilter, "5", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Fills the plane with upright stripes of two colours.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 80, .sliderMin = 0, .sliderMax = 800,
           .about = "The width of a stripe, in pixels.");
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How hard the edges are.");
  VL_INPUT(VLColor, inputColor0, .def = {1, 1, 1});
  VL_INPUT(VLColor, inputColor1, .def = {0, 0, 0});

  Ref<VLImage> output() override {
    const double width = inputWidth->doubleValue();
    // Must come before the division by the width below.
    if (isThin(width)) return VLImage::imageWithColor(inputColor0);
    // The centre is passed without the shift that the squares get.
    return kernelImage(VL::_stripes, LXRectInfinite,
                       {vec(inputCenter->X(), inputCenter->Y()), orClear(inputColor0.object()),
                        orClear(inputColor1.object()), edge(1 / (2 * width), inputSharpness->doubleValue())});
  }
};

}  // namespace
