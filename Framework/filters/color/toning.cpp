// Colours moved towards others: sepia, a white point, two colours by luminance, a neutral, more or less vibrance.
#include <algorithm>
#include <cmath>

#include "core/host.h"
#include "core/metadata-property.h"
#include "filters/color/toning.vlkl.h"
#include "filters/filter-kit.h"

namespace {

class VLSepiaTone final : public VLFilter {
  VL_FILTER(VLSepiaTone, VLFilter, "5", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn, XMPSerializable},
            "Tints a picture brown, like an old print.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputIntensity);

  // Measures the size without the sign, so small negative intensities also leave the picture
  // alone.
  bool isIdentity() override { return std::fabs(inputIntensity->doubleValue()) < 0.01; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    return kernelImage(VL::_sepia, inputImage->extent(), {inputImage, inputIntensity});
  }
};

class VLWhitePointAdjust final : public VLFilter {
  VL_FILTER(VLWhitePointAdjust, VLFilter, "5", "10.4",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Tints a picture so that white becomes a given colour.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLColor, inputColor, .type = Color, .def = {1, 1, 1}, .identity = {1, 1, 1}, .about = "What white becomes.");

  // Old desktop applications expect another default colour.
  Ref<BWDictionary> customAttributes() const override {
    // Nil leaves the white default declared above in force; only desktop hosts that aren't current
    // get the warmer one.
    if (!VL::host().desktop || VL::host().current) return nullptr;
    return BWDictionary::of(
        {{"inputColor", BWDictionary::of({{kVLAttributeDefault, VLColor::colorWithRed(1, 0.9, 0.8)}})}});
  }
  // Needs each component to be within 0.0001 of 1, so a gray tint such as 0.9, 0.9, 0.9 still
  // counts as a change.
  bool isIdentity() override {
    return inputColor &&
           std::ranges::all_of(numbersOf(inputColor.object()), [](double v) { return std::fabs(v - 1) < 0.0001; });
  }
  Ref<VLImage> output() override {
    // A missing colour gives no image, unlike white, which gives back the input. It is tested
    // before isIdentity(), which reads the colour's components.
    if (!inputImage || !inputColor.object()) return nullptr;
    return isIdentity() ? Ref<VLImage>(inputImage)
                        : kernelImage(VL::_whitepointadjust, inputImage->extent(), {inputImage, inputColor});
  }
};

class VLFalseColor final : public VLFilter {
  VL_FILTER(VLFalseColor, VLFilter, "5", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Replaces brightness with a blend of two colours.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLColor, inputColor0, .type = Color, .def = {0.3, 0, 0}, .about = "What black becomes.");
  VL_INPUT(VLColor, inputColor1, .type = Color, .def = {1, 0.9, 0.8}, .about = "What white becomes.");

  // One colour may be missing, and orClear then supplies a replacement; without both there is no
  // result. Alpha is divided out first because brightness picks the blend: white at alpha 0.5 is
  // stored as 0.5 and would otherwise pass for a middle gray.
  Ref<VLImage> output() override {
    if (!inputImage || (!inputColor0.object() && !inputColor1.object())) return nullptr;
    return kernelImage(
        VL::_falseColor, inputImage->extent(),
        {inputImage->imageByUnpremultiplyingAlpha(), orClear(inputColor0.object()), orClear(inputColor1.object())});
  }
};

class VLColorBalance final : public VLFilter {
  VL_FILTER(VLColorBalance, VLFilter,
            .categories = {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn, TavrinPrivate},
            .about = "Removes a colour cast, given a colour that should be neutral.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLColor, inputColor, .type = Color, .def = {0.5, 0.5, 0.5}, .about = "The colour that should be neutral.");
  VL_INPUT(BWNumber, inputStrength, .type = Scalar, .def = 0.5, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 2,
           .identity = 0, .about = "How much of the cast is removed.");
  VL_INPUT(BWNumber, inputWarmth, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "Above 0.5 the result is warmer, below it cooler.");
  VL_INPUT(BWNumber, inputDamping, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How much the correction is held back in dark tones.");

  // Moves the given colour to neutral, or to a slightly warm or cool tone. Dark pixels change less.
  Ref<VLImage> output() override {
    // Clamped first, so that negative strengths count as 0 and return the image untouched.
    const double strength = within(inputStrength->doubleValue(), 0, 2);
    if (!inputImage || strength < 0.001) return inputImage;
    // Maps 0 to 1 onto -1 to 1, with 0.5 as the neutral middle: 0.75 gives 0.5.
    const double warm = 2 * within(inputWarmth->doubleValue(), 0, 1) - 1;
    // The first two numbers are the shift towards warm or cool, with opposite signs: a warmth of
    // 0.75 gives 0.1 and -0.025, and 0.5 gives none. Damping is kept at 0.001 or more, so the
    // kernel never receives 0 for it.
    const auto balance = vec(0.2 * warm, -0.05 * warm, strength, within(inputDamping->doubleValue(), 0.001, 1));
    // The correction is made on fourth roots, which spread out the dark tones: 0.0625 becomes 0.5.
    // The power of 4 afterwards undoes this, so the two exponents must remain each other's
    // inverse.
    return onStraightColor(inputImage->_imageByApplyingGamma(0.25), VL::_colorbalance, {inputColor, balance})
        ->_imageByApplyingGamma(4);
  }
};

class VLVibrance final : public VLFilter {
  VL_FILTER(VLVibrance, VLFilter, "5", "10.7",
            {ColorAdjustment, Video, StillImage, HighDynamicRange, Interlaced, NonSquarePixels, BuiltIn},
            "Saturates dull colours, and spares skin tones and those that are vivid already.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputAmount, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);

  // Rendering, the identity test and the saved properties all read the amount through here, so a
  // value of 3 acts, and is saved, as 1.
  double amount() const { return within(inputAmount->doubleValue(), -1, 1); }
  bool isIdentity() override { return std::fabs(amount()) <= 0.001; }
  Ref<VLImage> output() override {
    if (isIdentity()) return inputImage;
    // The vector below holds the cubic's coefficients, constant first. An amount of 0.5 gives 1.5,
    // -1.875, 0.3125 and 0.0625: gray gets 1.5, and at full saturation they add up to 0. Whoever
    // changes one coefficient must keep that sum.
    const double v = amount();
    // Negative amounts have a kernel of their own, which gets the plain amount instead of a cubic.
    if (v < 0) return onStraightColor(inputImage, VL::_vibrance_neg, {v});
    // The boost is a cubic of a colour's saturation: three times the amount for gray, nothing for pure colours.
    return onStraightColor(
        inputImage, VL::_vibrance_pos,
        {vec(3 * v, -1.5 * v - 4.5 * v * v, 4.5 * v * v * v - 0.5 * v, -4.5 * v * v * v + 4.5 * v * v - v)});
  }

  // The name under which the amount is both written and read back, so that a saved picture
  // restores it.
  static constexpr MetadataName kOwn{kAdjustmentSpace, kAdjustmentPrefix, "Vibrance"};
  Ref<BWArray> _outputProperties() const override {
    const double v = amount();
    // The same threshold as in isIdentity(), so an amount that changes nothing leaves no
    // properties behind.
    if (std::fabs(v) <= 0.001) return nullptr;
    // The amount is written twice: scaled by 50 under the camera raw name, where 0.4 becomes 20,
    // and unscaled under kOwn.
    return BWArray::of(metadataPropertyWithBool({kCameraRawSpace, kCameraRawPrefix, "AlreadyApplied"}, false),
                       metadataPropertyWithDouble({kCameraRawSpace, kCameraRawPrefix, "Vibrance"}, 50 * v),
                       metadataPropertyWithDouble(kOwn, v));
  }
  // Reads only the unscaled value, so no scale has to be undone. Without that property the input
  // keeps its value and the answer is false, even if the camera raw one is there.
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const auto v = metadataPropertyArrayGetDouble(properties, kOwn.space, kOwn.name);
    if (v) setValue(*v, "inputAmount");
    return v.has_value();
  }
};

}  // namespace
