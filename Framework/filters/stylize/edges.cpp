// Filters that draw the edges of an image.
#include "filters/blur/own-edge.h"
#include "filters/color/known-headroom.h"
#include "filters/stylize/edges.vlkl.h"

namespace {

// Clamping repeats the border pixels outwards, so that the end of the picture isn't drawn as an
// edge. The kernel reads one pixel around each.
class VLEdges final : public VLFilter {
  VL_FILTER(VLEdges, VLFilter, "9", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Shows the edges of a picture in their colours, on black.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 10, .identity = 0,
           .about = "How bright the edges are; at 0 all is black.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    return endingLike(inputImage, kernelImage(VL::_edges, LXRectInfinite, grownBy(1),
                                              {inputImage->imageByClampingToExtent(), inputIntensity->floatValue()}));
  }
};

// Compares the brightness of each pixel with a blurred copy, then blurs the resulting cut and
// sharpens it again. The same radius serves both blurs.
class VLEdgeWork final : public VLFilter {
  VL_FILTER(VLEdgeWork, VLFilter, "9", "10.4", {Stylize, Video, StillImage, BuiltIn},
            "Makes a woodcut: white where a picture is brighter than its surroundings, and clear elsewhere.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 3, .min = 0, .sliderMin = 0, .sliderMax = 20,
           .about = "The size of the finest details that are kept.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // Negative radii count as 0, and so does a value that isn't a number, since the comparison in
    // std::max fails for it.
    const double radius = std::max(0.f, inputRadius->floatValue());
    // The weights add up to 1, so white stays 1. Used for all three channels, they give a grey
    // image.
    const VLImage::Vector3 weights{0.299f, 0.587f, 0.114f};
    const auto luma = inputImage->_imageByApplyingColorMatrixRed(weights, weights, weights, {});
    const auto endless = luma->imageByClampingToExtent();
    const auto cut =
        kernelImage(VL::_edgeWork, LXRectInfinite, {endless, endless->imageByApplyingGaussianBlurWithSigma(radius)})
            ->imageByCroppingToRect(luma->extent());
    // Blurring `cut` and restoring its contrast rounds the outlines.
    const auto soft = cut->imageByApplyingGaussianBlurWithSigma(radius);
    // The contrast rises with the radius, because a wider blur leaves softer borders to restore: a
    // radius of 3 gives about 11.2, and one of 20 about 112.
    return kernelImage(VL::_edgeWorkContrast, LXRectInfinite, {soft, (0.158 * radius + 4.842) * radius * 0.7},
                       upToWhite())
        ->imageByCroppingToRect(soft->extent());
  }
};

}  // namespace
