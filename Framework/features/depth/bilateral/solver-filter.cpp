/*
 * Offers the bilateral solver as a filter with a photo, a disparity map and a confidence map.
 * output() first deals with the cases that can't be solved, by returning one of its inputs or an
 * empty image. Otherwise it collects the numbers under their own names, adds the full extent, and
 * applies FBSProcessorCPU to the whole image at once.
 */
#include <cmath>

#include "core/log.h"
#include "depth/bilateral/processors.h"
#include "filters/filter-kit.h"

namespace {

class VLFastBilateralSolver final : public VLFilter {
  VL_FILTER(VLFastBilateralSolver, VLFilter, "11", "10.13", {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate},
            "Smooths a disparity map within the areas of like colour in a photo, and fills in where it isn't trusted.")
  VL_INPUT(VLImage, inputImage, .about = "The photo.");
  VL_INPUT(VLImage, inputDisparityImage);
  VL_INPUT(VLImage, inputConfidenceMapImage, .about = "How much each disparity is trusted, in red.");
  VL_INPUT(BWNumber, inputMaxNumVertices, .type = Integer, .def = 221184,
           .about = "Above 1000. A photo with more cells is taken without its chroma, or else not at all.");
  VL_INPUT(BWNumber, inputSigmaS, .type = Integer, .def = 8, .about = "The side of a cell, in pixels.");
  VL_INPUT(BWNumber, inputSigmaRLuma, .type = Integer, .def = 8,
           .about = "A cell's range of luma, in steps of 8 bits.");
  VL_INPUT(BWNumber, inputSigmaRChroma, .type = Integer, .def = 8, .about = "Its range of chroma; 255 ignores chroma.");
  VL_INPUT(BWNumber, inputLambda, .type = Scalar, .def = 32.0, .about = "How much smoothness counts against the map.");
  // An upper limit: the solver stops earlier once its residual is small enough.
  VL_INPUT(BWNumber, inputMaxNumIterations, .type = Integer, .def = 20);

  bool numbersAreInRange() const {
    // These become sizes of cells and a number of rounds, none of which may be 0.
    for (const auto* count : {&inputSigmaS, &inputSigmaRLuma, &inputSigmaRChroma, &inputMaxNumIterations})
      if (truncated((*count)->doubleValue()) < 1) return false;
    const float lambda = inputLambda->floatValue();
    // 1000 vertices are refused and 1001 accepted. A lambda that is not a number fails the
    // comparison with 0; infinity passes it and needs the second test.
    return truncated(inputMaxNumVertices->doubleValue()) > 1000 && lambda > 0 && std::isfinite(lambda);
  }

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    if (!inputDisparityImage || !inputConfidenceMapImage) return inputImage;
    const LXRect all = inputImage->extent();
    if (!LXRectEqualToRect(all, inputDisparityImage->extent()) ||
        !LXRectEqualToRect(all, inputConfidenceMapImage->extent())) {
      vl_logger_filter().log(BWLog::Error,
                             "Cannot use VLFastBilateralSolver unless all input images are of the same size.");
      return inputDisparityImage;
    }
    // The grid needs a finite number of pixels, so an image without bounds can't be solved.
    if (!hasFiniteArea(inputImage) || !numbersAreInRange()) return inputDisparityImage;

    const Ref<BWDictionary> arguments = BWDictionary::of({{"fullROI", all}});
    for (const char* key : {"inputMaxNumVertices", "inputSigmaS", "inputSigmaRLuma", "inputSigmaRChroma", "inputLambda",
                            "inputMaxNumIterations"})
      arguments->set(key, valueForKey(key));
    // The processor tells its inputs apart by position alone: reference, confidence, disparity.
    // That isn't the order in which this filter declares them.
    return FBSProcessorCPU::shared().applyWithExtent(
        all, {VLImage::imageYCC444(inputImage, 709, true, nullptr), inputConfidenceMapImage, inputDisparityImage},
        arguments);
  }
};

}  // namespace
