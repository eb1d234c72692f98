// Gradients along the line from one point to another.
#include "filters/filter-kit.h"
#include "filters/gradient/linear-gradient.vlkl.h"

namespace {

// Holds all of the work for both gradients. A derived class replaces kernel() alone, and its
// kernel must take the same five arguments.
class VLLinearGradient : public VLFilter {
  VL_FILTER(VLLinearGradient, VLFilter, "5", "10.4", {Gradient, Video, StillImage, HighDynamicRange, BuiltIn},
            "Blends evenly from one colour to another between two points.")
  VL_INPUT(VLVector, inputPoint0, .type = Position, .def = {0, 0});
  VL_INPUT(VLVector, inputPoint1, .type = Position, .def = {200, 200});
  VL_INPUT(VLColor, inputColor0, .type = Color, .def = {1, 1, 1});
  VL_INPUT(VLColor, inputColor1, .type = Color, .def = {0, 0, 0});

  Ref<VLImage> output() override {
    const double alpha0 = alphaOf(inputColor0.object()), alpha1 = alphaOf(inputColor1.object());
    // With both ends transparent there is nothing to draw. Otherwise the image is marked as opaque
    // only if both alphas are exactly 1, as a single transparent end shows through in the blend.
    if (alpha0 == 0 && alpha1 == 0) return nullptr;
    // Subtracted as floats, so points that differ by less than a float can hold count as the same.
    const float dx = static_cast<float>(inputPoint1->X()) - static_cast<float>(inputPoint0->X());
    const float dy = static_cast<float>(inputPoint1->Y()) - static_cast<float>(inputPoint0->Y());
    // The default points give 200² + 200² = 80000, and the kernel gets 1 / 80000. A distance as
    // small as 1e-23 squares to 0 in a float, and is treated like none.
    const float squared = dx * dx + dy * dy;
    // If both points are the same, everything lies before the first.
    return kernelImage(kernel(), LXRectInfinite,
                       {inputPoint0, inputPoint1, inputColor0, inputColor1, squared > 0 ? 1.0 / squared : 0.0},
                       {{kVLImageAlphaOne, alpha0 == 1 && alpha1 == 1}});
  }
  virtual const VL::ColorKernel& kernel() const { return VL::_linearGradient; }
};

class VLSmoothLinearGradient final : public VLLinearGradient {
  VL_FILTER(VLSmoothLinearGradient, VLLinearGradient, "6", "10.10",
            {Gradient, Video, StillImage, HighDynamicRange, BuiltIn},
            "Blends from one colour to another between two points, easing in and out.")
  const VL::ColorKernel& kernel() const override { return VL::_smoothLinearGradient; }
};

}  // namespace
