// The blur is mixed into the photo, which keeps all of its detail where it is in focus.
#include "depth/bokeh/bokeh.h"
#include "depth/bokeh/combiner.vlkl.h"
#include "depth/maps.h"

namespace {

// The last component means different things to the kernels: the gain for luma where a matte is
// used, the width of the blur in blendedByRadius. The soft radius has a lower limit, so that the
// transition never gets a width of zero.
Ref<VLVector> radii(double largest, const Ref<BWDictionary>& tuning, double last) {
  return vec(largest, SDOFRenderingValue("sharpRadius", tuning),
             std::max(SDOFRenderingValue("softRadius", tuning), Ramp::kNarrowest), last);
}

class VLPortraitBlurCombiner final : public VLFilter {
  VL_FILTER(VLPortraitBlurCombiner, VLFilter,
            .about = "Mixes a portrait's blur into the photo, except where that is in focus or shows the person.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBlurImage, .about = "Of any size, with the blur map in its alpha.");
  VL_INPUT(VLImage, inputMatteImage, .about = "Which pixels show the person.");
  VL_INPUT(BWDictionary, inputTuningParameters);

  Ref<VLImage> output() override {
    // Without a blur of finite size there is nothing to mix in, so the photo comes back unchanged.
    if (!hasFiniteArea(inputImage) || !hasFiniteArea(inputBlurImage)) return orEmpty(inputImage);
    const Ref<BWDictionary> tuning = inputTuningParameters;
    const auto value = [&](const char* key) { return SDOFRenderingValue(key, tuning); };
    const auto blur = laidOver(inputBlurImage, inputImage);
    // Taken from the blur image as it came in, because its radii count in its own pixels. The copy
    // laid over the photo has another width.
    const double width = inputBlurImage->extent().width;

    constexpr float kNoGain = 0.001f;
    const float chromaGain = value("blendingQuarterResAlphaGain"), lumaGain = value("blendingFullResAlphaGain");
    // A matte at most one pixel wide counts as none. The tuning can also switch it off, with a
    // gain or an epsilon of 0.
    const bool hasMatte = inputMatteImage->extent().width > 1 && inputMatteImage->extent().height > 0 &&
                          value("alphaGain") != 0 && value("alphaEpsilon") != 0;
    // If both gains are under 0.001 the matte would change nothing, so the simpler kernel does.
    if (!hasMatte || std::max(std::abs(chromaGain), std::abs(lumaGain)) < kNoGain)
      return blendedByRadius(inputImage, blur, width, tuning);

    Arguments arguments{inputImage, blur, laidOver(inputMatteImage, inputImage),
                        radii(maxBlurOf(tuning) * width, tuning, lumaGain)};
    // Gains of 0.5 and 0.5004 count as equal, and the luma gain then serves for both. Otherwise
    // the chroma gain is added as the last argument, for the kernel that treats luma and chroma
    // apart.
    if (std::abs(chromaGain - lumaGain) < kNoGain)
      return kernelImage(VL::_VLPortraitBlurBlendWithMaskMatteFromAlpha, inputImage->extent(), arguments);
    arguments.push_back(chromaGain);
    return kernelImage(VL::_VLPortraitBlurBlendWithMaskMatteFromAlphaYCC, inputImage->extent(), arguments);
  }
};

}  // namespace

// Here the largest radius remains a fraction and the width is passed beside it, whereas the
// kernels with a matte get the product of the two.
Ref<VLImage> blendedByRadius(const Ref<VLImage>& photo, const Ref<VLImage>& blur, double width,
                             const Ref<BWDictionary>& tuning) {
  return kernelImage(VL::_VLPortraitBlurBlendWithMaskFromAlpha, photo->extent(),
                     {photo, blur, radii(maxBlurOf(tuning), tuning, width)});
}
