// Moves each pixel away from the brightness of its surroundings.
#include "filters/color/enhance/local-contrast.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Returns the smoothed brightness of an image at the origin, in green. It follows strong edges, and is computed from a
// square copy.
Ref<VLImage> localBrightness(const Ref<VLImage>& image, double side) {
  const LXRect e = image->extent();
  const auto third = vec(0.333333, 0.333333, 0.333333, 0);
  const auto small =
      image
          ->imageByApplyingFilter("VLColorMatrix",
                                  {{"inputRVector", third}, {"inputGVector", third}, {"inputBVector", third}})
          ->imageByClampingToExtent()
          ->imageByApplyingTransform(LXAffineTransformMakeScale(side / e.width, side / e.height))
          ->imageByApplyingGaussianBlurWithSigma(5)
          ->imageByUnpremultiplyingAlpha()
          ->imageByCroppingToRect({0, 0, side, side});
  return image->imageByApplyingFilter(
      "VLEdgePreserveUpsampleRGFilter",
      {{"inputSmallImage", small}, {"inputSpatialSigma", 5.0}, {"inputLumaSigma", 0.15}});
}

class VLLocalContrast final : public VLFilter {
  VL_FILTER(VLLocalContrast, VLFilter, .categories = {ColorAdjustment, StillImage, TavrinPrivate},
            .about = "Raises or lowers the contrast within regions, without haloes at the edges between them.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputStrength, .type = Scalar, .def = 0, .min = -2, .max = 2,
           .about = "Above 0 brings detail out, below 0 flattens it.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 120, .min = 10, .max = 1200,
           .about = "The side of the copy on which brightness is judged: the larger, the smaller the regions.");

  static constexpr double kLargestCopy = 4096;

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    if (LXRectIsEmpty(e) || isEndless(*this, inputImage)) return inputImage;
    // Rounded up, or the last row and column of the copy would be partly transparent.
    const double side = std::ceil(within(inputScale->floatValue(), 1, kLargestCopy));
    const auto brightness = localBrightness(atOrigin(inputImage), side)
                                ->imageByApplyingTransform(LXAffineTransformMakeTranslation(e.x, e.y));
    if (!brightness) return nullptr;
    return onStraightColor(inputImage, VL::_localContrast, {brightness, inputStrength->floatValue()});
  }
};

}  // namespace
