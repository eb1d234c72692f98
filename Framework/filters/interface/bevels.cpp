// The edges of a shape lit from the top, as if it were raised: just outside them, or just inside.
#include <cmath>
#include <numbers>

#include "filters/interface/bevels.vlkl.h"
#include "filters/interface/mapped-blur.h"

namespace {

using Taps = std::array<double, 9>;

// Convolves nine taps with three weights. Coefficients beyond the nine taps are dropped.
void convolve(Taps& v, const std::array<double, 3>& k) {
  // Each new tap needs the old values of both neighbours. Without the copy, the tap before would
  // already be changed when it is read.
  const Taps old = v;
  // A single 1 at index 4 becomes the three weights in their order at indices 3, 4 and 5.
  for (size_t j = 0; j < 9; ++j)
    v[j] = (j < 8 ? k[0] * old[j + 1] : 0) + k[1] * old[j] + (j > 0 ? k[2] * old[j - 1] : 0);
}

// The slope at the scale of single pixels, after `soften` smoothing passes.
Ref<VLImage> fineSlope(const Ref<VLImage>& mask, const std::array<double, 3>& difference, double soften) {
  Taps across{0, 0, 0, 0, 1};
  // At least one pass is made, and a fraction adds one: a soften of 0 gives one pass, 2.5 gives
  // four. Each pass widens the taps by one on both sides.
  for (int pass = 0; pass < soften + 1; ++pass) convolve(across, kBinomial);
  Taps down = across;
  convolve(across, kBinomial);
  convolve(down, difference);
  const auto weights = [](const Taps& taps) { return VLVector::vectorWithValues(taps.data(), taps.size()); };
  // The bias belongs to the second step alone. It moves a slope of zero to 0.5, which is why
  // transparent surroundings get an alpha as well.
  return mask->imageByApplyingFilter("VLConvolution9Horizontal", {{"inputWeights", weights(across)}})
      ->imageByApplyingFilter("VLConvolution9Vertical", {{"inputWeights", weights(down)}, {"inputBias", 0.5}});
}

// The image has no edge of its own, so the area worth keeping has to travel with it.
struct Slope {
  Ref<VLImage> image;  // infinite; its alpha is 0.5 where the mask is transparent
  LXRect reach;        // the rectangle outside which alpha is 0.5
};

// Finds the slope of the mask, colours it with lit(), and crops the infinite result. The inner
// bevel reuses both steps on an inverted mask.
class SKFOuterBevelEmbossFilter : public VLFilter {
  VL_FILTER(SKFOuterBevelEmbossFilter, VLFilter,
            .about = "Makes the layer that lies behind a raised shape: light above it, and shadow below.")
  VL_INPUT(VLImage, inputImage, .about = "The shape, in its alpha.");
  VL_INPUT(BWNumber, inputSize, .type = Scalar, .def = 3.0, .min = 0.0, .max = 50.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = "The width of the bevel, in whole pixels.");
  VL_INPUT(BWNumber, inputSoften, .type = Scalar, .def = 0.0, .min = 0.0, .max = 50.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = "How much the bevel is blurred.");
  VL_INPUT(BWNumber, inputAngle, .type = Angle, .def = std::numbers::pi / 2, .sliderMin = 0.0,
           .sliderMax = 2 * std::numbers::pi, .about = "Has no effect: the light always comes from the top.");
  VL_INPUT(VLColor, inputHighlightColor, .type = Color, .def = {1, 1, 1, 1}, .about = "For edges that face the light.");
  VL_INPUT(VLColor, inputShadowColor, .type = Color, .def = {0, 0, 0, 1}, .about = "For edges that face away from it.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const Slope slope = slopeOf(inputImage, false);
    return lit(slope)->imageByCroppingToRect(slope.reach);
  }

 protected:
  // The slope is above 0.5 where the mask ends towards the top, or with `upsideDown` towards the bottom.
  Slope slopeOf(const Ref<VLImage>& mask, bool upsideDown) const {
    const uint32_t size = wholePartOf(inputSize->doubleValue());
    // A size of 2 gives a distance of 0.42, which is narrow, and a size of 3 gives 0.63, which is
    // not.
    const double soften = within(inputSoften->doubleValue(), 0, kLargestEffectSize), distance = size * 0.21;
    // The weights run from top to bottom. Just above a top edge only the last one meets the shape,
    // and 0.5 + 0.5 gives 1. They add up to -0.3, so where they are convolved, the inside of an
    // opaque shape gets about 0.2.
    const auto difference = upsideDown ? std::array{0.5, -0.15, -0.65} : std::array{-0.65, -0.15, 0.5};
    const bool narrow = distance <= 0.5;
    // Nine taps reach four pixels to each side, hence the margin.
    if (narrow && soften <= 4) return {fineSlope(mask, difference, soften), LXRectInset(mask->extent(), -4, -4)};

    const auto soft =
        _SKFMappedBlurImageWithSize(_SKFMappedBlurImageWithSize(mask, wholePartOf(soften, 2), 0), size, 0);
    if (narrow) return {convolved3X3(soft, kBinomial, difference, 0.5), LXRectInset(soft->extent(), -1, -1)};
    // The two offsets lie on opposite sides of the pixel. Changing their signs swaps the light
    // side and the shadow side, as the reversed weights do above.
    const double up = upsideDown ? -distance : distance;
    return {
        kernelImage(VL::_outerBevelEmboss, LXRectInfinite, grownBy(std::ceil(distance + 0.5)), {soft, vec(up, -up)}),
        LXRectInset(soft->extent(), -distance, -distance)};
  }
  Ref<VLImage> lit(const Slope& slope) const {
    return kernelImage(VL::_outerBevelEmbossC, LXRectInfinite,
                       {slope.image, orClear(inputHighlightColor.object()), orClear(inputShadowColor.object())});
  }
};

class SKFInnerBevelEmbossFilter final : public SKFOuterBevelEmbossFilter {
  VL_FILTER(
      SKFInnerBevelEmbossFilter, SKFOuterBevelEmbossFilter,
      .about =
          "Makes the layer that lies on a raised shape: light inside its top edges, shadow inside the bottom ones.")

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // Outside the shape the inverted mask is opaque without end, so its extent must be infinite.
    // Its slope inside the shape is the one this bevel shows.
    const auto around = kernelImage(VL::_invertedMask, LXRectInfinite, {inputImage});
    // Multiplying by the shape removes what lies outside it, and the shape's extent makes the
    // layer finite, so the reach of the slope isn't needed.
    return kernelImage(VL::_multiplyByMask, inputImage->extent(), {lit(slopeOf(around, true)), inputImage});
  }
};

}  // namespace
