// A bilateral blur, which keeps edges: one pass along the rows and one along the columns.
#include <cmath>

#include "filters/blur/bilateral.vlkl.h"
#include "filters/blur/own-edge.h"

namespace {

// Weighs neighbours by distance and by difference in colour, first along the rows, then along the
// columns of that result. Two passes read 2 * (2k + 1) pixels instead of (2k + 1)², at the price
// of only approximating a true bilateral blur.
class VLCheapBilateral final : public VLFilter {
  VL_FILTER(VLCheapBilateral, VLFilter, "12", "10.14", {Blur, NonSquarePixels, StillImage, BuiltIn, TavrinPrivate},
            "Smooths a picture and keeps its edges, or those of another picture.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSource, .type = Image, .about = "The picture whose edges count, if it is another.");
  VL_INPUT(BWNumber, inputSigmaSpace, .type = Scalar, .def = 10, .min = 0, .max = 50, .sliderMin = 0, .sliderMax = 25,
           .about = "The distance in pixels at which a neighbour counts for about a third.");
  VL_INPUT(BWNumber, inputSigmaRange, .type = Scalar, .def = 0.05, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The difference in colour at which a neighbour counts for about a third.");

  Ref<VLImage> output() override {
    constexpr int kMostReach = 1024;
    const LXRect extent = inputImage->extent();
    if (!inputImage || isEndless(*this, inputImage) || LXRectIsNull(extent)) return nullptr;
    const double space = inputSigmaSpace->doubleValue(), range = inputSigmaRange->doubleValue();
    // The reach is three sigmas: 10 gives 30 pixels to each side, and from about 341 on the limit
    // of 1024 holds.
    const int k = std::min(truncated(std::round(static_cast<float>(3 * space))), kMostReach);
    // A sigma below about 0.17 rounds to no reach at all. The negated comparison also catches NaN,
    // and it keeps 1 / (range * range) finite.
    if (k <= 0 || !(range >= 0.00001)) return inputImage;

    const auto straight = [](const Ref<VLImage>& i) {
      return i->imageByClampingToExtent()->imageByUnpremultiplyingAlpha();
    };
    // Colours are compared without their alpha, or half transparent pixels would count as darker
    // ones. The result is premultiplied again at the end.
    const auto guide = inputSource.get() == inputImage.get() ? nullptr : straight(inputSource);
    // The guided kernels take the guide as their first argument, before the image. Both are read
    // over the same grown region.
    const auto pass = [&](const Ref<VLImage>& image, const VL::GeneralKernel& kernel, const Region& region) {
      Arguments arguments{image, k, 1 / (range * range), 1 / (space * space)};
      if (guide) arguments.insert(arguments.begin(), guide);
      return kernelImage(kernel, LXRectInfinite, region, arguments);
    };
    // Above and below the image and its guide all rows are alike, so they need not be computed.
    const auto across = pass(straight(inputImage), guide ? VL::_CBHorzGuided : VL::_CBHorz, grownBy(k, 0))
                            ->imageByClampingToRect(guide ? LXRectUnion(extent, inputSource->extent()) : extent);
    // The passes have no bounds of their own, so the result must be given those of the input.
    return endingLike(
        inputImage, pass(across, guide ? VL::_CBVertGuided : VL::_CBVert, grownBy(0, k))->imageByPremultiplyingAlpha());
  }
};

}  // namespace
