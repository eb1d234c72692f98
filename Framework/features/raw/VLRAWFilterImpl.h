// The development of one RAW picture, driven by key. It asks Codexa for the sensor's picture and for the stages that
// develop it, and writes its inputs into the stages.
#pragma once
#include "Codexa/ImageSource.h"
#include "Codexa/RAWDecoding.h"
#include "Lattix/Color/Matrix3.h"
#include "Velorin/VLRAWFilter.h"
#include "filters/filter-kit.h"

// writeInputs() reads each of these inputs and writes it, times inputBoost, to the input of the
// same name in RAWHueMagnet. So a name here must exist in both places. With a boost of 0.5, a
// value of 0.4 arrives as 0.2, and without boost the hues stay as they are.
inline constexpr const char* kHueMagnetKeys[] = {"inputHueMagMR", "inputHueMagRY", "inputHueMagYG",
                                                 "inputHueMagGC", "inputHueMagCB", "inputHueMagBM"};
// The stage asks the opposite question: writeInputs() negates this and hands RAWConvert a 1 for
// "recover" or a 0.
inline constexpr const char* kDisableHighlightRecoveryKey = "inputDisableHighlightRecovery";
inline constexpr const char* kReturnDemosaicedKey = "inputReturnDemosaiced";
inline constexpr const char* kRequestedRavelinModeKey = "inputRequestedRavelinMode";
// Two descriptions of one light, as temperature and tint or as x and y. The length of this list
// also sets the size of WhitePointValues.
inline constexpr const char* kWhitePointKeys[] = {kVLInputNeutralTemperatureKey, kVLInputNeutralTintKey,
                                                  kVLInputNeutralChromaticityXKey, kVLInputNeutralChromaticityYKey};

// The stages from decoderFilters() serve as templates: filters() copies them, lets writeInputs()
// put the current inputs into the copies, and keeps the result in filters_. For a source that
// isn't RAW, an exposure filter and a colour matrix take their place.
class VLRAWFilterImpl final : public VLFilter {
  VL_FILTER(VLRAWFilterImpl, VLFilter, .about = "Develops a camera's RAW picture.")
  VL_INPUT(BWNumber, inputLuminanceNoiseReductionAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWNumber, inputColorNoiseReductionAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWNumber, inputMoireAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWNumber, inputNoiseReductionContrastAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWNumber, inputNoiseReductionDetailAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWNumber, inputNoiseReductionSharpnessAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWNumber, inputEnableVendorLensCorrection, .type = Boolean, .def = true);
  VL_INPUT(BWNumber, inputIgnoreOrientation, .type = Boolean, .def = false);
  VL_INPUT(BWNumber, inputEnableNoiseTracking, .type = Boolean, .def = true,
           .about = "Whether more is taken for noise at higher sensitivities.");
  // No entry of kLinks names this input, so writeInputs() doesn't pass it to a stage by itself.
  // activeKeys() lists it from version 6 on.
  VL_INPUT(BWNumber, inputNoiseReductionAmount, .type = Scalar, .min = 0.0, .max = 1.0,
           .about = "Adds to the amounts for luminance and colour.");
  VL_INPUT(BWNumber, inputEnableSharpening, .type = Boolean, .def = true);
  VL_INPUT(BWNumber, inputDraftMode, .type = Boolean, .def = false);
  VL_INPUT(BWNumber, inputScaleFactor, .type = Scalar, .def = 1.0, .min = 0.0, .max = 1.0, .identity = 1.0);
  // Besides the tone curve this scales the hue magnets, so a change here affects two stages.
  VL_INPUT(BWNumber, inputBoost, .type = Scalar, .def = 1.0, .min = 0.0, .max = 1.0, .identity = 0.0,
           .about = "How much of the tone curve is applied.");
  VL_INPUT(BWNumber, inputBoostShadowAmount, .type = Scalar, .def = 0.0, .min = 0.0, .max = 2.0);
  VL_INPUT(BWNumber, inputImageOrientation, .type = Integer, .def = 1, .min = 1, .max = 8, .identity = 1);
  VL_INPUT(BWString, inputDecoderVersion, .def = 7);
  VL_INPUT(BWNumber, inputEV, .type = Scalar, .def = 0.0, .sliderMin = -3.0, .sliderMax = 3.0, .identity = 0.0);
  // Goes to the exposure stage only. The shoulder of the tone curve follows the decoder's own
  // baseline, which writeInputs() gets from decoderValue(), so changing this input leaves the
  // curve's shape alone.
  VL_INPUT(BWNumber, inputBaselineExposure, .type = Scalar, .def = 0.0, .identity = 0.0);
  VL_INPUT(BWNumber, inputBias, .type = Scalar, .def = 0.0, .min = -3.0, .max = 25.0, .identity = 0.0,
           .about = "Thousandths of white that are taken away.");
  // filters() places this object itself, not a copy, right after RAWLinearSpacePlaceholder.
  // Sources that aren't RAW don't use it.
  VL_INPUT(VLFilter, inputLinearSpaceFilter, .about = "Applied before the tone curve.");
  VL_INPUT(VLVector, inputNeutralLocation, .type = Position, .about = "A point that should be gray.");
  VL_INPUT(BWNumber, inputNeutralTemperature, .type = Scalar, .def = 2000, .min = 1667, .max = 100000.0,
           .sliderMin = 2000, .sliderMax = 20000.0);
  VL_INPUT(BWNumber, inputNeutralTint, .type = Scalar, .def = 0, .min = -150.0, .max = 150.0);
  VL_INPUT(BWNumber, inputNeutralChromaticityX, .type = Scalar, .def = 0.5);
  VL_INPUT(BWNumber, inputNeutralChromaticityY, .type = Scalar, .def = 0.5);
  // When true, filters() leaves the RAWGamutMap stage out altogether.
  VL_INPUT(BWNumber, inputDisableGamutMap, .type = Boolean, .def = false);
  VL_INPUT(BWNumber, inputDisableHighlightRecovery, .type = Boolean, .def = false);
  VL_INPUT(BWNumber, inputHueMagMR, .type = Scalar, .def = 0.0, .about = "Turns the hues from magenta to red.");
  VL_INPUT(BWNumber, inputHueMagRY, .type = Scalar, .def = 0.0, .about = "Turns the hues from red to yellow.");
  VL_INPUT(BWNumber, inputHueMagYG, .type = Scalar, .def = 0.0, .about = "Turns the hues from yellow to green.");
  VL_INPUT(BWNumber, inputHueMagGC, .type = Scalar, .def = 0.0, .about = "Turns the hues from green to cyan.");
  VL_INPUT(BWNumber, inputHueMagCB, .type = Scalar, .def = 0.0, .about = "Turns the hues from cyan to blue.");
  VL_INPUT(BWNumber, inputHueMagBM, .type = Scalar, .def = 0.0, .about = "Turns the hues from blue to magenta.");
  VL_INPUT(BWNumber, inputReturnDemosaiced, .type = Boolean, .def = false,
           .about = "Stops after noise reduction, in the camera's colours.");
  VL_INPUT(BWNumber, inputEnableEDRMode, .type = Scalar, .def = true,
           .about = "How far highlights go beyond white, from 0 to 2.");
  // The extended range weakens this: at 1.0 with an extended amount of 2, the stage gets a
  // strength of 1 - 0.2 * 2 = 0.6.
  VL_INPUT(BWNumber, inputLocalToneMapAmount, .type = Scalar, .def = 1.0, .min = 0.0, .max = 1.0);
  VL_INPUT(BWString, inputRequestedRavelinMode, .about = "The decoder's level, where it has several.");
  VL_OUTPUT(VLVector, outputNativeSize);

  // Options set the inputs of the same names, or choose a matte instead of the image. Nil without a source.
  static Ref<VLRAWFilterImpl> withImageSource(const Ref<LXImageSource>&, const Ref<BWDictionary>& options);
  static Ref<VLRAWFilterImpl> withPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& properties,
                                              const Ref<BWDictionary>& options);

  Ref<VLImage> output() override;
  void setDefaults() override;
  void setValue(Any value, std::string_view key) override;
  Ref<BWObject> valueForKey(std::string_view key) const override;
  Ref<BWDictionary> customAttributes() const override;
  Ref<BWObject> copy() const override;

 private:
  using Filters = std::vector<Ref<VLFilter>>;

  // Defined in source.cpp.
  void start(const Ref<BWDictionary>& properties, const Ref<BWDictionary>& options);
  Ref<BWDictionary> sourceProperties(const Ref<BWDictionary>& options) const;
  const Ref<BWDictionary>& rawReconstructionDefaultsDictionary();
  const Ref<BWDictionary>& rawDictionary();
  // filters() must copy these before writing to them, because decoderValue() relies on finding the
  // decoder's own values here.
  Filters decoderFilters();
  Ref<BWArray> supportedDecoderVersions();
  int ravelinMode();  // the decoder's level; 0 if the decoder has no levels
  int subsampling();
  Ref<BWDictionary> rawOptions();
  const Ref<VLImage>& inputImage();
  Ref<VLImage> smallInputImage();
  void invalidateFilters();
  void invalidateInputImage();

  // Defined in inputs.cpp.
  Ref<BWObject> derivedValue(std::string_view key);
  void setInputDecoderVersion(Any);
  int defaultImageOrientation() const;

  // Defined in white-balance.cpp.
  LXChromaticity defaultWhitePoint();
  // filters() calls this before it reads temperature and tint for the colour matrix, as the light
  // may have been given as x and y.
  void completeWhitePoint();
  LXChromaticity whitePoint();
  using WhitePointValues = std::array<Ref<BWObject>, std::size(kWhitePointKeys)>;
  static bool isOneLight(const WhitePointValues&);
  void setWhitePointValue(Any, std::string_view key);
  void setWhitePoint(LXChromaticity);
  void setTempTintAtPoint(LXPoint);

  // Defined in chain.cpp.
  const Filters& filters();
  // Expects a fresh copy of a stage. The tone curve is changed relative to its present values,
  // extended first and its shoulder lengthened after, so a second call would bend it again. With a
  // baseline of 1 and no extended range, the curve's end drops by 0.08 and its last slope becomes
  // 0.08 / (2 - 1), which brings it back to its former height at 2.
  void writeInputs(VLFilter& stage);
  // Clamped to 0 to 2. An amount of 1 ends the tone curve at 1.25 and sets the gamut map's maximum
  // to 3; from 1 on, the shoulder is no longer lengthened.
  double extendedRangeAmount() const;
  Ref<BWObject> decoderValue(std::string_view stage, const char* key);
  // Goes by the stages that the file has, and adds no key twice. Some entries of kLinks have no
  // stage input and matter only here.
  Ref<BWArray> activeKeys();

  // Defined in output.cpp.
  LXSize nativeSize() const;
  Ref<VLImage> scaled(const Ref<VLImage>&);
  Ref<VLImage> throughGeometricFilters(Ref<VLImage>);
  Ref<VLImage> straightImage();
  Ref<VLImage> oriented(const Ref<VLImage>&);
  Ref<VLImage> smallImageBefore(const VLFilter& stage);
  Ref<BWDictionary> outputProperties(const LXRect& extent) const;

  // A file, or a buffer with a copy of its picture.
  Ref<LXImageSource> imageSource_;
  Ref<DQPixelBuffer> pixelBuffer_;
  Ref<LXImage> bufferImage_;
  // If false, filters() discards the decoder's stages and builds its own two filters.
  bool isRawSource_ = false;
  Ref<BWDictionary> baseImageProperties_;
  Ref<BWObject> typeIdentifierHint_;
  // Not owned, so it must point to a string that outlives this object.
  const char* matteOption_ = nullptr;

  WhitePointValues lastWhitePointValues_;  // the last values that were set for the white point

  // Made when they are needed.
  Ref<BWDictionary> reconstructionDefaults_, rawDictionary_;
  Ref<VLImage> inputImage_, smallInputImage_;
  // filters() rebuilds this only when it is empty. After a change to an input that was written
  // into a stage, it has to be cleared, or the old value stays in effect.
  Filters filters_;
};

// Compares the object's own class name, so a subclass of a stage doesn't match.
inline bool isStage(const Ref<VLFilter>& filter, std::string_view className) { return filter->isa().name == className; }
inline bool hasInput(const VLFilter& filter, std::string_view key) {
  return std::ranges::count(filter.inputKeys(), key) > 0;
}
// Applies the filter to the image, and removes the image from its inputs again.
inline Ref<VLImage> through(VLFilter& filter, const Ref<VLImage>& image) {
  // A filter without an image input is run all the same, and its output doesn't depend on the
  // image.
  const bool takesImage = hasInput(filter, kVLInputImageKey);
  if (takesImage) filter.setValue(image, kVLInputImageKey);
  const auto result = filter.outputImage();
  // Must come after outputImage(). Otherwise a filter that is kept for later would go on holding
  // the image. An image that was set before the call is lost as well.
  if (takesImage) filter.setValue(nullptr, kVLInputImageKey);
  return result;
}
