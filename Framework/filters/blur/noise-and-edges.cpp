// Filters that tell edges from noise, and sharpen only the edges.
#include <cmath>

#include "filters/blur/noise-and-edges.vlkl.h"
#include "filters/blur/noise-reduction.h"
#include "filters/blur/own-edge.h"

Ref<VLImage> withLessNoise(const Ref<VLImage>& image, double level, double sharpness) {
  // The increase in the average colour difference that leads from full smoothing to full sharpening.
  constexpr double kTransition = 0.02;
  const double slope = (sharpness + 1) / kTransition;
  // The first two numbers describe a line over the sum of three colour differences, hence the
  // division by 3; the last equals the line's value at `level`. With level 0.02 and sharpness 0.4,
  // slope is 70 and the vector is (1, -23.3, -0.4): the line gives 1 at an average difference of
  // 0, and -0.4 at 0.02. Without a level, the slope term is 0 and -sharpness applies to any
  // difference.
  const auto intensity =
      level > 0 ? vec(slope * level - sharpness, -slope / 3, -sharpness) : vec(-sharpness, 0, -sharpness);
  return kernelImage(
      VL::_noiseReduction, LXRectInfinite, grownBy(2),
      {image, vec(1.2912, 1.2921), vec(0.10908890912532807, 0.11493492751121522, 0.10390470414161683), intensity});
}

namespace {

class VLNoiseReduction final : public VLFilter {
  VL_FILTER(VLNoiseReduction, VLFilter, "9", "10.4", {Blur, Video, StillImage, BuiltIn},
            "Smooths small differences between neighbouring pixels and sharpens large ones.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputNoiseLevel, .type = Scalar, .def = 0.02, .min = 0, .sliderMin = 0, .sliderMax = 0.1,
           .identity = 0, .about = "Differences up to about this count as noise.");
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 0.4, .min = 0, .sliderMin = 0, .sliderMax = 2,
           .identity = 0);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // Clamping gives the two pixels read beyond the border the border's own colour, so that the
    // border isn't compared with clear surroundings. The result is then endless, and endingLike
    // must cut it back.
    return endingLike(inputImage, withLessNoise(inputImage->imageByClampingToExtent(), inputNoiseLevel->floatValue(),
                                                inputSharpness->floatValue()));
  }
};

class VLProSharpenEdges final : public VLFilter {
  VL_FILTER(VLProSharpenEdges, VLFilter, .categories = {Sharpen, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Sharpens the luma along edges, at up to three scales, and leaves flat parts alone.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputFalloff, .type = Scalar, .def = 0.69, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How much each scale counts beside the next finer one.");
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 1.13, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 2,
           .identity = 0);
  VL_INPUT(BWNumber, inputEdgeScale, .type = Scalar, .def = 1.2, .min = 0, .max = 5.5, .sliderMin = 0, .sliderMax = 5.5,
           .about = "The higher, the fainter the edges that are sharpened.");

  Ref<VLImage> output() override {
    const auto noticeable = [](float weight) { return weight >= 0.1f ? weight : 0; };
    const auto f = static_cast<float>(within(inputFalloff->floatValue(), 0, 1));
    // The division makes the three weights add up to the sharpness as long as none is dropped: the
    // defaults give about 0.52, 0.36 and 0.25, which sum to 1.13. Weights below 0.1 become 0 and
    // save a pass. As f is at most 1, the weights never grow from fine to coarse, so a coarse pass
    // implies a medium one.
    const float fine = noticeable(inputSharpness->floatValue() / (1 + f + f * f));
    const float medium = noticeable(f * fine), coarse = noticeable(f * f * fine);
    if (!inputImage || fine == 0) return inputImage;

    const auto endless = inputImage->imageByClampingToExtent();
    // The setting is an exponent: 1.2 multiplies by about 16, and one step more by ten times that.
    const auto edges = kernelImage(VL::_findEdges, LXRectInfinite, grownBy(1),
                                   {kernelImage(VL::_edgesPrep, LXRectInfinite, {endless}),
                                    std::pow(10, within(inputEdgeScale->floatValue(), 0, 5.5))});
    Ref<VLImage> blurs = kernelImage(VL::_convertRGBtoY, LXRectInfinite, {endless});
    const bool opaque = endless->isOpaque();
    // Replaces `blurs` with a pass over its former value, so the passes build on one another and
    // must run from fine to coarse. The combining kernel gets just the last result.
    const auto blur = [&](const VL::GeneralKernel& all, const VL::GeneralKernel& shown, double reach) {
      blurs = kernelImage(opaque ? all : shown, LXRectInfinite, grownBy(reach), {blurs});
    };
    blur(VL::_blur1, VL::_blurShown1, 1);
    if (medium > 0) blur(VL::_blur2, VL::_blurShown2, 2);
    if (coarse > 0) blur(VL::_blur4, VL::_blurShown4, 4);
    // The steps before are endless; the image's extent ends them here. A skipped scale has the
    // weight 0.
    return kernelImage(VL::_sharpenCombineEdges, inputImage->extent(),
                       {inputImage, blurs, vec(fine, medium, coarse), edges});
  }
};

}  // namespace
