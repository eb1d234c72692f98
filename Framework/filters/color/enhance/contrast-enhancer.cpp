// Stretches colours between a low and a high level: the darkest and the brightest of each block of the picture, or the
// means of those over all blocks.
#include <cmath>

#include "filters/color/enhance/contrast-enhancer.vlkl.h"
#include "filters/color/enhance/small-copies.h"
#include "filters/color/known-headroom.h"

namespace {

// output() gets the levels from levelsOf() and hands them to _CEstretch. In perceptual mode,
// picture and levels are both converted to sRGB values, so that they are on one scale, and the
// result is converted back.
class VLContrastEnhancer final : public VLFilter {
  VL_FILTER(VLContrastEnhancer, VLFilter, "12", "10.14",
            {ColorEffect, NonSquarePixels, StillImage, BuiltIn, TavrinPrivate},
            "Stretches the colours of a picture, or of each part of it, from black to white.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about =
               "0.5 takes what is usually darkest and brightest in a part of the picture to black and white, and cuts "
               "off what lies beyond. Less than that cuts off next to nothing.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 0.7, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The size of the parts: from the smallest to the whole picture.");
  VL_INPUT(BWNumber, inputLocal, .type = Boolean, .def = false, .about = "Whether each part has its own levels.");
  VL_INPUT(BWNumber, inputPerceptual, .type = Boolean, .def = true,
           .about = "Whether it stretches sRGB values rather than linear ones.");

  Ref<VLImage> output() override {
    const float intensity = inputIntensity->floatValue();
    // The negated comparison also returns the picture unchanged when the intensity is NaN.
    if (LXRectIsEmpty(inputImage->extent()) || isEndless(*this, inputImage) || !(intensity > 0)) return inputImage;
    const float amount = 2 * intensity;
    const auto seen = curved(inputImage, "VLLinearToSRGBToneCurve");
    // From 1 on, the amount itself is the headroom. Below that, the headroom moves from the
    // picture's own towards 1: an intensity of 0.25 gives an amount of 0.5, which turns a headroom
    // of 3 into 2.
    const float before = seen->contentHeadroom(), headroom = amount >= 1 ? amount : std::lerp(before, 1.f, amount);
    const double encoding = inputPerceptual->boolValue() ? 1 : 0.5;
    // A picture whose headroom is 1 or less keeps it while the amount is below 1.
    const auto stretched = onStraightColorUpTo(before > 1 || amount >= 1 ? headroom : before, seen, VL::_CEstretch,
                                               {levelsOf(inputImage), amount, encoding});
    return curved(stretched, "VLSRGBToneCurveToLinear");
  }

 private:
  Ref<VLImage> curved(const Ref<VLImage>& image, const char* curve) const {
    return inputPerceptual->boolValue() ? image->imageByApplyingFilter(curve) : image;
  }

  Ref<VLImage> levelsOf(const Ref<VLImage>& picture) const {
    const LXRect extent = picture->extent();
    // The copy is as wide as the picture's shorter side, at most 128, and keeps the proportions:
    // 4000 by 3000 becomes 128 by 96. For 10000 by 30 the height would round to 0, hence the
    // minimum of 1.
    const auto width = static_cast<float>(std::min({extent.width, extent.height, 128.0}));
    const float height = std::max(std::round(static_cast<float>(extent.height / extent.width) * width), 1.f);
    const bool local = inputLocal->boolValue();
    const auto scale = local ? static_cast<float>(within(inputScale->floatValue(), 0, 1)) : 0.7f;

    const LXRect small{0, 0, width, height};
    const auto ofPixels = kernelImage(VL::_CEcomp_minmax, small, {fitted(picture, small)});
    // The scale sets the number of halvings. If the longer side is 128, its log2 is 7, and 7 * 0.7
    // = 4.9 rounds to 5. At a scale of 0, each pixel of the copy is a block of its own.
    const auto reduced = halvings(curved(ofPixels, "VLLinearToSRGBToneCurve"),
                                  truncated(std::round(std::log2(std::max(width, height)) * scale)), VL::_DEminmax4);
    const auto ofBlocks = kernelImage(VL::_CEseen, LXRectInfinite, {reduced})->imageByCroppingToRect(reduced->extent());
    if (!local) return meanOver(ofBlocks, ofBlocks->extent());
    const auto levels = resample(ofBlocks, extent);
    return picture == inputImage ? levels : levels->imageByClampingToExtent();
  }
};

}  // namespace
