// Scales without averaging: a pixel is the maximum of those that it covers, so thin bright lines survive a reduction.
#include <cmath>

#include "filters/geometry/maximum-scale.vlkl.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// When reducing, both pixels that are read lie within the result's pixel; when enlarging, one of them is a neighbour.
double marginFor(double s) { return s > 1 ? 1 : 0; }
// The vector holds the step in the source for one pixel of the result, 1 / s on the scaled axis
// and 1 on the other, and then the direction.
Ref<VLImage> scaleH(const Ref<VLImage>& image, double s) {
  return scaled(image, VL::_maxScale, ScalingPass::horizontal(s, marginFor(s)), {vec(1 / s, 1, 1, 0)});
}
Ref<VLImage> scaleV(const Ref<VLImage>& image, double s) {
  return scaled(image, VL::_maxScale, ScalingPass::vertical(s, marginFor(s)), {vec(1, 1 / s, 0, 1)});
}

class VLMaximumScaleTransform final : public VLFilter {
  VL_FILTER(VLMaximumScaleTransform, VLFilter, "18", "15.0", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Scales a picture so that each pixel takes the largest values of those it is made from. Enlarged, it has a "
            "border "
            "that its outermost pixels reach into.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.05, .sliderMax = 1.5,
           .identity = 1);
  VL_INPUT(BWNumber, inputAspectRatio, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.5, .sliderMax = 2,
           .identity = 1, .about = "A further factor for the width alone.");

  bool isIdentity() override { return inputScale->doubleValue() == 1 && inputAspectRatio->doubleValue() == 1; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    // NaN counts as 1 and so leaves the size alone. Other values are brought into the range from 0
    // to kLargestScale.
    const auto factor = [](double v) { return std::isnan(v) ? 1 : within(v, 0, kLargestScale); };
    double sy = factor(inputScale->doubleValue());
    // This starts from the raw inputs, not from the limited sy, so a limit on the height doesn't
    // distort the width. A scale of 0.5 with a ratio of 2 gives sx = 1, and only the height
    // changes.
    double sx = factor(inputScale->doubleValue() * inputAspectRatio->doubleValue());
    // This has to come before the loops, which double a factor until it reaches kHalf: 0 would
    // never get there.
    if (sx < 0.000001 || sy < 0.000001) return VLImage::emptyImage();

    Ref<VLImage> image = inputImage;
    constexpr double kHalf = 0.50001;
    // Halve both axes together while both need it, then the one that is left. With sx = 0.2 and sy
    // = 0.1, two passes here give 0.8 and 0.4, and one more pass for the height gives 0.8.
    for (; sx < kHalf && sy < kHalf; sx *= 2, sy *= 2) image = scaled(image, VL::_maxScaleDown2x2, {0.5, 0.5}, {});
    for (; sx < kHalf; sx *= 2) image = scaled(image, VL::_maxScaleDown2, {0.5, 1}, {vec(1, 0)});
    for (; sy < kHalf; sy *= 2) image = scaled(image, VL::_maxScaleDown2, {1, 0.5}, {vec(0, 1)});
    // What is left of a reduction is at least about a half, so a pixel of the result covers no
    // more than two of the source. Factors within 0.00001 of 1 need no pass.
    if (sx < 0.99999) image = scaleH(image, sx);
    if (sy < 0.99999) image = scaleV(image, sy);
    if (sx > 1.00001) image = scaleH(image, sx);
    if (sy > 1.00001) image = scaleV(image, sy);
    return image;
  }
};

}  // namespace
