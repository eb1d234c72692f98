// Patterns of two colours, everywhere.
#include <algorithm>
#include <cmath>

#include "filters/filter-kit.h"
#include "filters/generator/checkerboard.vlkl.h"

namespace {

// Widths up to this, of either sign, give plain inputColor0, because edges divides by twice the
// width.
constexpr double kNarrowest = 0.000001;

// What the kernels make of the width and the sharpness.
Ref<VLVector> edges(float width, float sharpness) {
  // A NaN fails the comparison and becomes 0, as negative numbers do.
  const float s = sharpness >= 0 ? std::min(sharpness, 1.0f) : 0;
  // The 1.00001 keeps the divisor above 0 at full sharpness, where the slope is about 100000; at
  // sharpness 0 it is just under 1.
  const float slope = static_cast<float>(1 / (1.00001 - s));
  // Periods per pixel come first, and a period holds both colours: a width of 80 gives 1/160. As
  // factor and offset, the other two numbers map 0.25 to 0.5 at whatever slope, so sharpness
  // doesn't move the edges.
  return vec(1 / (2 * width), 2 * slope, (1 - slope) * 0.5f);
}

class VLCheckerboardGenerator final : public VLFilter {
  VL_FILTER(VLCheckerboardGenerator, VLFilter, "5", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn})
  VL_INPUT(VLVector, inputCenter, .type = Position, .def = {150, 150});
  VL_INPUT(VLColor, inputColor0, .def = {1, 1, 1, 1});
  VL_INPUT(VLColor, inputColor1, .def = {0, 0, 0, 1});
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 80, .sliderMin = 0, .sliderMax = 800);
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);

  // An edge runs through the centre.
  Ref<VLImage> output() override {
    const double width = inputWidth->floatValue();
    if (std::fabs(width) <= kNarrowest) return VLImage::imageWithColor(inputColor0);
    // Half a width is added to both coordinates: with the defaults, 150 and 80, the kernel gets
    // 190.
    const auto center = vec(inputCenter->X() + width / 2, inputCenter->Y() + width / 2);
    return kernelImage(VL::_checker, LXRectInfinite,
                       {center, orClear(inputColor0.object()), orClear(inputColor1.object()),
                        edges(inputWidth->floatValue(), inputSharpness->floatValue())});
  }
};

class VLStripesGenerator final : public VLFilter {
  VL_FILTER(VLStripesGenerator, VLFilter, "5", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn})
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLColor, inputColor0, .def = {1, 1, 1, 1});
  VL_INPUT(VLColor, inputColor1, .def = {0, 0, 0, 1});
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 80, .sliderMin = 0, .sliderMax = 800);
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);

  // Shares edges with the checkerboard, but hands on the centre unshifted.
  Ref<VLImage> output() override {
    if (std::fabs(inputWidth->floatValue()) <= kNarrowest) return VLImage::imageWithColor(inputColor0);
    return kernelImage(VL::_stripes, LXRectInfinite,
                       {vec(inputCenter->X(), inputCenter->Y()), orClear(inputColor0.object()),
                        orClear(inputColor1.object()), edges(inputWidth->floatValue(), inputSharpness->floatValue())});
  }
};

}  // namespace
