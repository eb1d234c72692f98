// The guided filter, used to enlarge a mask: around each small pixel, the mask's value p is fitted as a · I + b of the
// guide's colour I. These coefficients change slowly, so they can be enlarged and applied to the guide at its full
// size.
#include "filters/blur/box-blur.h"
#include "filters/geometry/guided-filter.vlkl.h"

namespace {

// Applies a kernel over an infinite extent. All images here are infinite until the result is cropped.
Ref<VLImage> everywhere(const VL::ColorKernel& kernel, const Arguments& arguments) {
  return kernelImage(kernel, LXRectInfinite, arguments);
}

class VLGuidedFilter final : public VLFilter {
  VL_FILTER(VLGuidedFilter, VLFilter, "12", "10.14", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Enlarges a small mask to the size of a picture, so that it follows the edges between that one's colours.")
  VL_INPUT(VLImage, inputImage, .about = "The small image, of which only red counts.");
  VL_INPUT(VLImage, inputGuideImage, .about = "The picture of the full size.");
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 1, .sliderMin = 1, .sliderMax = 10,
           .about = "Over how many small pixels to each side the fit is smoothed.");
  VL_INPUT(BWNumber, inputEpsilon, .type = Scalar, .def = 0.0001, .sliderMin = 1e-9, .sliderMax = 0.1,
           .about = "The variance of the guide below which it counts as having no edge.");

  Ref<VLImage> output() override {
    const LXRect small = inputImage->extent(), full = inputGuideImage->extent();
    if (LXRectIsEmpty(small) || LXRectIsEmpty(full) || isEndless(*this, inputImage) ||
        isEndless(*this, inputGuideImage))
      return VLImage::emptyImage();
    if (LXRectEqualToRect(small, full)) return inputImage;

    const auto combined = everywhere(VL::_combineRGB_and_A, {laidOver(inputGuideImage, small), inputImage});
    const auto ab =
        kernelImage(VL::_computeAB, LXRectInfinite, grownBy(1),
                    {combined->imageByClampingToRect(small), within(inputEpsilon->doubleValue(), 1e-9, 1e9)});
    const int radius = truncated(within(inputRadius->doubleValue() + 0.25, 0, std::max(small.width, small.height)));
    // Floats, because the context's format may only hold colours. The intermediate makes the transform enlarge the
    // coefficients, not the images that they are computed from.
    const auto smooth =
        boxMean(ab->imageByClampingToRect(small), 2 * radius + 1, {{kVLKernelOutputFormat, kVLFormatRGBAf}})
            ->imageByInsertingIntermediate()
            ->imageByCroppingToRect(small);
    return everywhere(VL::_finalResult, {laidOver(smooth, full), inputGuideImage})->imageByCroppingToRect(full);
  }
};

}  // namespace
