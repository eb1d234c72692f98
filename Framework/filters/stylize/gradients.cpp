// Image gradients, and the edges along which they are greatest.
#include "filters/bank-processor.h"
#include "filters/blur/gaussian-pass.h"
#include "filters/blur/own-edge.h"
#include "filters/color/known-headroom.h"
#include "filters/stylize/gradients.vlkl.h"

namespace {

// Applies a kernel to an infinite image.
Ref<VLImage> stencil(const VL::GeneralKernel& kernel, double reach, const Ref<VLImage>& image) {
  // Passes nil on, so that calls can be nested and the result checked once, as VLCannyEdgeDetector
  // does. `reach` is how many pixels the kernel reads around each pixel; if it is too small,
  // pixels are missing at the borders of tiles.
  return image ? kernelImage(kernel, LXRectInfinite, grownBy(reach), {image}) : nullptr;
}

// Clamped, so that the border of an image doesn't count as an edge.
Ref<VLImage> gradients(const VL::GeneralKernel& kernel, double reach, const Ref<VLImage>& image) {
  return endingLike(image, stencil(kernel, reach, image->imageByClampingToExtent()));
}

// Its kernel covers 3 by 3 pixels, hence the reach of 1; the 5 by 5 of VLGaborGradients needs 2.
class VLSobelGradients final : public VLFilter {
  VL_FILTER(
      VLSobelGradients, VLFilter, "17", "14.0", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
      "Measures over 3 by 3 pixels how a picture changes, 8 times its slope: to the right in red, upwards in green, "
      "both of whichever channel changes the most there.")
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return gradients(VL::_sobel, 1, inputImage); }
};

class VLGaborGradients final : public VLFilter {
  VL_FILTER(VLGaborGradients, VLFilter, "13", "10.15", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Measures over 5 by 5 pixels how a picture changes, about twice its slope: to the right in red, upwards in "
            "green, both of whichever channel changes the most there.")
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return gradients(VL::_gabor, 2, inputImage); }
};

// The second way to calculate what VLCannyEdgeDetector draws, with one kernel for all steps after
// the blur. The thresholds must be the limited ones from output(), or the two forms would differ.
class VLCannyProcessor final : public RowProcessor {
  VL_PROCESSOR(VLCannyProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    // The result at a pixel depends on a surrounding that is determined by the number of passes,
    // so the same number has to be used here and in rowKernel.
    const double reach = QKBImageCannyEdges::reachForPasses((*arguments)["passes"]->intValue());
    return LXRectInset(r, -reach, -reach);
  }

 private:
  // The keys are those that output() puts into the arguments; a renamed key has to be changed in
  // both places and in roiForInput.
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    return QKBImageCannyEdges::withDevice(device, arguments["low"]->floatValue(), arguments["high"]->floatValue(),
                                          arguments["passes"]->intValue(), arguments["perceptual"]->boolValue());
  }
};

// Blurs the picture, measures gradients, keeps their ridges, sorts these by two thresholds and
// continues strong edges along weak ones. The steps are built as a chain of kernels, with a form
// for the processor beside it.
class VLCannyEdgeDetector final : public VLFilter {
  static constexpr int kMostPasses = 20;
  VL_FILTER(VLCannyEdgeDetector, VLFilter, "17", "14.0", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Draws the edges of a picture as white lines, one pixel wide, on black.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputGaussianSigma, .type = Scalar, .def = 1.6, .min = 0, .sliderMin = 0, .sliderMax = 5,
           .about = "How much the picture is blurred first, so that noise makes no edges.");
  VL_INPUT(BWNumber, inputPerceptual, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Measures changes as the eye sees them, which finds more edges in the shadows.");
  VL_INPUT(BWNumber, inputThresholdHigh, .type = Scalar, .def = 0.05, .min = 0, .sliderMin = 0, .sliderMax = 0.4,
           .about = "A gradient of this strength is an edge.");
  VL_INPUT(BWNumber, inputThresholdLow, .type = Scalar, .def = 0.02, .min = 0, .sliderMin = 0, .sliderMax = 0.2,
           .about = "A gradient of this strength is an edge where it continues a stronger one.");
  VL_INPUT(BWNumber, inputHysteresisPasses, .type = Integer, .def = 1, .min = 0, .max = kMostPasses, .sliderMin = 0,
           .sliderMax = 5, .about = "By how many pixels edges are continued so.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const auto clamped = inputImage->imageByClampingToExtent();
    const auto blurred = gaussianBlurInFloats(clamped, inputGaussianSigma->floatValue());
    const bool perceptual = inputPerceptual->boolValue();
    // In 32-bit floats: with half floats neighbouring pixels have equal gradients, and the edge between them is drawn
    // twice.
    const auto smooth = kernelImage(VL::_cannyInFloats, LXRectInfinite,
                                    {perceptual ? blurred->_imageByApplyingSRGBCurve(true) : blurred});
    // Evaluated from the inside out: first the gradients, then their greatest values across an
    // edge. Each step reads one pixel around, so together they need two.
    const auto ridges = stencil(VL::_maxGradOnly, 1, stencil(VL::_sobel_m, 1, smooth));
    if (!ridges) return nullptr;

    // The lower limit keeps a gradient of 0 below both thresholds even when an input is 0; flat
    // areas would otherwise reach them.
    const float high = std::max(0.0001f, inputThresholdHigh->floatValue());
    const float low = std::max(0.0001f, inputThresholdLow->floatValue());
    auto edges = kernelImage(VL::_cannyThreshold, LXRectInfinite, {ridges, high, low});
    // Passes are needed only if there are gradients between the thresholds. With low = 0.05 and
    // high = 0.05 there are none, so the count is 0; a request for 25 passes is cut to 20.
    const int passes = low < high ? std::clamp(truncated(inputHysteresisPasses->doubleValue()), 0, kMostPasses) : 0;
    // Each pass reads the result of the one before and reaches one pixel further, so 3 passes
    // continue an edge by up to 3 pixels.
    for (int pass = 0; pass < passes; ++pass) edges = stencil(VL::_cannyHysteresis, 1, edges);
    // The intermediate makes later scaling interpolate the lines. Interpolating the classes of edges would lose thin
    // lines.
    const auto lines =
        kernelImage(VL::_cannyFinal, LXRectInfinite, {edges}, upToWhite())->_imageByRenderingToIntermediate();
    // Describes the same edges for the processor, from the limited thresholds and passes above.
    const auto byBank = [&] {
      // Sources often store values with the sRGB curve. Without a blur they are read as stored.
      const bool hasCurve = perceptual && blurred == clamped;
      // The curve must be applied exactly once. If `smooth` has it already, the processor is told
      // not to measure perceptually; if a blur came between, it gets the blurred image without the
      // curve and applies it itself.
      return VLCannyProcessor::shared().applyWithExtent(
          LXRectInfinite, {hasCurve ? smooth : blurred},
          {{"low", low}, {"high", high}, {"passes", passes}, {"perceptual", perceptual && !hasCurve}});
    };
    // The lines are infinite because of the clamping; endingLike gives them the end of the input
    // again.
    return endingLike(inputImage, withBankForm(lines, byBank));
  }
};

}  // namespace
