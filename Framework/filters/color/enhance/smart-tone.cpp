// The chain of tone adjustments behind the one slider of VLImage::smartToneAdjustmentsForValue.
#include <cmath>

#include "core/settings.h"
#include "filters/color/enhance/amounts.h"
#include "filters/color/enhance/chain-or-cube.h"
#include "filters/color/enhance/smart-tone.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Mixes channels: each becomes own · itself + shared · the sum of the three + bias.
Ref<VLImage> mixed(const Ref<VLImage>& image, double own, double shared, double bias) {
  // The fourth number of each row is 0, so alpha adds nothing to the colours. Greys keep their
  // level when own + 3 · shared is 1 and the bias is 0.
  return image->imageByApplyingFilter("VLColorMatrix", {{"inputRVector", vec(own + shared, shared, shared, 0)},
                                                        {"inputGVector", vec(shared, own + shared, shared, 0)},
                                                        {"inputBVector", vec(shared, shared, own + shared, 0)},
                                                        {"inputBiasVector", vec(bias, bias, bias, 0)}});
}

// Moves each channel towards or away from the mean of the three: 0 leaves the mean alone, 1
// changes nothing. A factor of 0.5 gives each channel 2/3 of itself and 1/6 of each other one.
// Applying the reciprocal factor afterwards undoes it, which chain() relies on.
Ref<VLImage> saturated(const Ref<VLImage>& image, double factor) { return mixed(image, factor, (1 - factor) / 3, 0); }

// Stretches the range between two levels to 0 and 1. With an exposure of 1 and a black of 1 these
// are 0.05 and 0.25, so the gain is 5 and the bias -0.25.
Ref<VLImage> exposed(const Ref<VLImage>& image, double exposure, double black) {
  const double blackLevel = black / 20, whiteLevel = std::exp2(-2 * exposure);
  // The levels can meet or cross: an exposure of 2 puts white at 0.0625 and a black of 2 puts
  // black at 0.1. The lower limit then holds the gain at 1000, where it would otherwise be
  // infinite or negative and turn the picture into a negative.
  const double gain = 1 / std::max(whiteLevel - blackLevel, 0.001);
  return mixed(image, gain, 0, -blackLevel * gain);
}

// Both kernels get 1 at an amount of 0 and more on either side of it: -2 gives 4, and 2 gives 5.
// The choice of kernel carries the direction.
Ref<VLImage> brightened(const Ref<VLImage>& image, double amount) {
  return amount < 0 ? onStraightColor(image, VL::_smarttone_brightness_neg, {1 - 1.5 * amount})
                    : onStraightColor(image, VL::_smarttone_brightness_pos, {1 + 2 * amount});
}

// Returns a gain between 0.55 and 1.45; 1 for an amount of 0.
double highlightGain(double amount, double steepness) {
  // Squaring loses the sign, so copysign puts it back. The square also makes the curve flat around
  // 0, while the exponential keeps it from passing 0.45. At a steepness of 1, an amount of 1 gives
  // about 1.33 and -1 about 0.67.
  return 1 + std::copysign(0.45 * (1 - std::exp(-steepness * amount * amount / 0.75)), amount);
}

Ref<VLImage> withHighlights(const Ref<VLImage>& image, double amount, double raw) {
  // Stays at 0.2 up to an amount of 0.6 in either direction, then rises to 1 at an amount of 1.
  const double saturation = within(2 * std::fabs(amount) - 1, 0.2, 1);
  double gain = highlightGain(amount, 1);
  // Both kernels below work on colours without their alpha, so it is divided out once here and
  // multiplied back in at the end.
  Ref<VLImage> straight = image->imageByUnpremultiplyingAlpha();
  if (acts(raw)) {
    // Must run before the gain is replaced, since it takes the steeper one. For an amount of -1
    // and a raw of 0.8, the gain of 0.67 is raised to 0.8; for an amount of 1 the gain of 1.33 is
    // the larger and stays.
    straight = kernelImage(VL::_rawHighlights, straight->extent(), {straight, std::max(raw, gain)});
    // With the raw step already done, the second kernel gets a gentler gain: about 1.19 instead of
    // 1.33 for an amount of 1.
    gain = highlightGain(amount, amount > 0 ? 0.4225 : 0.4245);
  }
  return kernelImage(VL::_smarttone_highlightcontrast, straight->extent(), {straight, gain, saturation})
      ->imageByPremultiplyingAlpha();
}

// Runs the stages in a fixed order: exposure with black point, brightness, shadows, highlights,
// contrast. Each sees the result of the one before, so exchanging two of them changes the picture.
// Stages whose amounts don't act are skipped.
class VLSmartToneFilter final : public ChainOrCube {
  VL_FILTER(VLSmartToneFilter, VLFilter, .categories = {Stylize, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Adjusts exposure, brightness, shadows, highlights, contrast and the black point together.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputExposure, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "1 is two stops brighter.");
  VL_INPUT(BWNumber, inputContrast, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputBrightness, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Moves the middle tones; black and white stay.");
  VL_INPUT(BWNumber, inputShadows, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputHighlights, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Above 0 lifts what is bright; below 0 darkens it.");
  VL_INPUT(BWNumber, inputBlack, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Twenty times the level that becomes black.");
  VL_INPUT(BWNumber, inputRawHighlights, .type = Scalar, .def = 0, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .identity = 0, .about = "The least gain of what is brighter than white; it acts with the highlights.");
  VL_INPUT(BWNumber, inputLocalLight, .type = Scalar, .def = 0, .min = -1, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Only kept; VLLocalLightFilter applies it.");
  VL_INPUT(BWData, inputLightMap, .about = "Only kept; VLLocalLightFilter applies it.");
  VL_INPUT(BWNumber, inputUseCube, .type = Integer, .def = 0, .min = 0, .max = 32,
           .about = "From 2 on, the size of a colour cube that stands in for the chain; 1 for the largest.");
  VL_INPUT(LXColorSpace, inputUseCubeColorSpace, .about = "The RGB space of that cube; device RGB unless set.");

  bool isIdentity() override {
    // The local light inputs don't count here, because chain() doesn't read them.
    return noneActs({inputExposure->doubleValue(), inputContrast->doubleValue(), inputBrightness->doubleValue(),
                     inputShadows->doubleValue(), inputHighlights->doubleValue(), inputBlack->doubleValue(),
                     inputRawHighlights->doubleValue()});
  }

 protected:
  int cubeSetting() const override { return VL_SMART_TONE_USE_CUBE(); }
  Ref<VLImage> chain() const override {
    const double exposure = amountOf(inputExposure, -2, 2), black = amountOf(inputBlack, -2, 2),
                 brightness = amountOf(inputBrightness, -2, 2), shadows = amountOf(inputShadows, -2, 2),
                 highlights = amountOf(inputHighlights, -2, 2), contrast = amountOf(inputContrast, -2, 2),
                 raw = amountOf(inputRawHighlights, 0, 2);
    // Colours brighter than white go through the chain paler, so that its curves bend their hues less.
    const double paleness = 1 - std::min(raw, 0.8);

    Ref<VLImage> image = inputImage;
    // The paleness lies between 0.2 and 1. It can't reach 0, so its reciprocal at the end of the
    // chain is at most 5.
    if (acts(raw)) image = saturated(image, paleness);
    // One matrix does both, so either amount is enough to need it; the other then keeps its
    // neutral level, 1 for white or 0 for black.
    if (acts(exposure) || acts(black)) image = exposed(image, exposure, black);
    if (acts(brightness)) image = brightened(image, brightness);
    if (acts(shadows))
      image = image->imageByApplyingFilter(
          "VLHighlightShadowAdjust",
          {{"inputShadowAmount", shadows}, {"inputHighlightAmount", 1.0}, {"inputRadius", 0.0}});
    // The raw amount has no stage of its own: without highlights it just makes the colours paler
    // and restores them.
    if (acts(highlights)) image = withHighlights(image, highlights, raw);
    if (acts(contrast))  // a contrast below -4 would swap dark and bright
      image = onStraightColor(image, VL::_smarttone_contrast, {std::max(3.4 * contrast, -4.0)});
    // Restores the saturation taken away at the start, under the same condition: a raw of 0.5
    // gives a paleness of 0.5 and a factor of 2 here. This has to come last, as the stages before
    // are meant to see the paler colours.
    return acts(raw) ? saturated(image, 1 / paleness) : image;
  }
};

}  // namespace
