// Develops what a camera's sensor measured into a picture.
//
//   auto raw = VLRAWFilter::filterWithImageURL(BWURL::fileURLWithPath("shot.dng"));
//   raw->setExposure(0.5);
//   raw->setNeutralTemperature(5200);
//   auto image = raw->outputImage();
//
// The file is unpacked once, by the first outputImage(); everything else happens when that image is rendered. A context
// keeps the picture as it is after noise reduction, so changes of exposure, white balance and tone cost little.
#pragma once
#include "Velorin/VLFilter.h"

inline constexpr const char* VLRAWDecoderVersionNone = "None";
inline constexpr const char* VLRAWDecoderVersion8 = "8";  // the only version that files support
inline constexpr const char* VLRAWDecoderVersion8DNG = "8.dng";
inline constexpr const char* VLRAWDecoderVersion7 = "7";
inline constexpr const char* VLRAWDecoderVersion7DNG = "7.dng";
inline constexpr const char* VLRAWDecoderVersion6 = "6";
inline constexpr const char* VLRAWDecoderVersion6DNG = "6.dng";

class BW_EXPORT VLRAWFilter : public VLFilter {
  BW_CLASS(VLRAWFilter)
  VLRAWFilter() = default;

  // Never nil: for a source that can't be read, the filter's functions return nil, 0 or false. Of a file that isn't
  // RAW, only exposure, white balance, size and orientation can be changed.
  static Ref<VLRAWFilter> filterWithImageURL(const Ref<BWURL>&, const Ref<BWDictionary>& ignored = nullptr);
  static Ref<VLRAWFilter> filterWithImageData(const Ref<BWData>&, std::string_view identifierHint = {});
  // Codexa/RAWDecoding.h describes the buffer's formats and its properties.
  static Ref<VLRAWFilter> filterWithDQPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& properties);
  static std::vector<std::string> supportedCameraModels();

  // The URL, or the data and their hint, from which the filter was made. What doesn't apply is nil or empty.
  const Ref<BWURL>& imageURL() const { return url_; }
  const Ref<BWData>& imageData() const { return data_; }
  const std::string& imageDataHint() const { return hint_; }

  LXSize nativeSize() const;  // before scale and orientation
  Ref<BWDictionary> properties() const;
  std::vector<std::string> supportedDecoderVersions() const;
  std::string decoderVersion() const;
  void setDecoderVersion(std::string_view);

  int orientation() const;  // as in image files, 1 to 8; initially that of the file
  void setOrientation(int);
  float scaleFactor() const;  // up to 1
  void setScaleFactor(float);
  bool isDraftModeEnabled() const;  // quicker at scales up to a half
  void setDraftModeEnabled(bool);

  float exposure() const;  // in stops
  void setExposure(float);
  float baselineExposure() const;  // the stops that the file asks for
  void setBaselineExposure(float);
  float shadowBias() const;  // subtracted from the light, in thousandths of white
  void setShadowBias(float);
  float boostAmount() const;  // how much of the tone curve is applied, from 0 (none) to 1
  void setBoostAmount(float);
  float boostShadowAmount() const;  // 0 to 2; below 1 darkens
  void setBoostShadowAmount(float);
  float extendedDynamicRangeAmount() const;  // 0 to 2; above 0 highlights go beyond white
  void setExtendedDynamicRangeAmount(float);
  bool isHighlightRecoverySupported() const { return true; }
  bool isHighlightRecoveryEnabled() const;
  void setHighlightRecoveryEnabled(bool);
  bool isGamutMappingEnabled() const;  // maps colours into the gamut of Display P3
  void setGamutMappingEnabled(bool);
  bool isLensCorrectionSupported() const;
  bool isLensCorrectionEnabled() const;  // initially only if the file itself asks for it
  void setLensCorrectionEnabled(bool);

  // Noise reduction and the other amounts below range from 0 to 1.
  bool isLuminanceNoiseReductionSupported() const;
  float luminanceNoiseReductionAmount() const;
  void setLuminanceNoiseReductionAmount(float);
  bool isColorNoiseReductionSupported() const;
  float colorNoiseReductionAmount() const;
  void setColorNoiseReductionAmount(float);
  bool isSharpnessSupported() const;
  float sharpnessAmount() const;
  void setSharpnessAmount(float);
  bool isContrastSupported() const;  // contrast between neighbouring areas
  float contrastAmount() const;
  void setContrastAmount(float);
  bool isDetailSupported() const;  // fine structure that noise reduction is to leave
  float detailAmount() const;
  void setDetailAmount(float);
  bool isMoireReductionSupported() const;
  float moireReductionAmount() const;
  void setMoireReductionAmount(float);
  bool isLocalToneMapSupported() const;  // lightens dark areas and darkens light ones
  float localToneMapAmount() const;
  void setLocalToneMapAmount(float);

  // White balance: the light that is to look white, in either of two forms; setting one changes the other.
  LXPoint neutralChromaticity() const;
  void setNeutralChromaticity(LXPoint);
  float neutralTemperature() const;  // in kelvin
  void setNeutralTemperature(float);
  float neutralTint() const;
  void setNeutralTint(float);
  // Takes the white balance from a point of the output that should be gray. It must be 9 pixels from the edges at
  // least, and not clipped. The point isn't kept.
  LXPoint neutralLocation() const;
  void setNeutralLocation(LXPoint);

  // A filter that is applied to linear values, before the tone curve. Positions in it, such as those of a mask, are in
  // pixels of the scaled image before it is turned by its orientation.
  Ref<VLFilter> linearSpaceFilter() const;
  void setLinearSpaceFilter(const Ref<VLFilter>&);

  // Other images that the file holds, nil if it has none of that kind. They are as stored:
  // imageByApplyingOrientation(orientation()) turns them upright.
  Ref<VLImage> previewImage() const;
  Ref<VLImage> portraitEffectsMatte() const;
  Ref<VLImage> semanticSegmentationSkinMatte() const;
  Ref<VLImage> semanticSegmentationHairMatte() const;
  Ref<VLImage> semanticSegmentationGlassesMatte() const;
  Ref<VLImage> semanticSegmentationSkyMatte() const;
  Ref<VLImage> semanticSegmentationTeethMatte() const;

  Ref<VLImage> output() override;
  Ref<BWDictionary> attributes() const override;
  Ref<BWObject> copy() const override;
  // These functions also accept the keys listed below the class.
  void setValueForUndefinedKey(Any value, std::string_view key) override;
  Ref<BWObject> valueForUndefinedKey(std::string_view key) const override;

  // For use within the library.
  static Ref<VLRAWFilter> _filterWithImageSource(const Ref<LXImageSource>&, const Ref<BWDictionary>& options = nullptr);

 private:
  Ref<BWObject> get(const char* key) const;
  void set(const char* key, Any value);
  bool isActive(const char* key) const;
  Ref<VLImage> auxImageWithKey(const char* key) const;

  Ref<VLFilter> filterImplementation_;
  Ref<BWObject> source_;  // an LXImageSource; none for a pixel buffer
  Ref<BWURL> url_;
  Ref<BWData> data_;
  std::string hint_;
};

// Keys of the inputs above, for setValue() and for the filters of VLFilter::filterWithImageURL. kVLInputEVKey and
// kVLInputBiasKey belong here too.
inline constexpr const char* kVLInputAllowDraftModeKey = "inputDraftMode";
inline constexpr const char* kVLInputBaselineExposureKey = "inputBaselineExposure";
inline constexpr const char* kVLInputBoostKey = "inputBoost";
inline constexpr const char* kVLInputBoostShadowAmountKey = "inputBoostShadowAmount";
inline constexpr const char* kVLInputColorNoiseReductionAmountKey = "inputColorNoiseReductionAmount";
inline constexpr const char* kVLInputDecoderVersionKey = "inputDecoderVersion";
inline constexpr const char* kVLInputDisableGamutMapKey = "inputDisableGamutMap";
inline constexpr const char* kVLInputEnableChromaticNoiseTrackingKey = "inputEnableNoiseTracking";
inline constexpr const char* kVLInputEnableEDRModeKey = "inputEnableEDRMode";
inline constexpr const char* kVLInputEnableSharpeningKey = "inputEnableSharpening";
inline constexpr const char* kVLInputEnableVendorLensCorrectionKey = "inputEnableVendorLensCorrection";
inline constexpr const char* kVLInputIgnoreImageOrientationKey = "inputIgnoreOrientation";
inline constexpr const char* kVLInputImageOrientationKey = "inputImageOrientation";
inline constexpr const char* kVLInputLinearSpaceFilter = "inputLinearSpaceFilter";
inline constexpr const char* kVLInputLocalToneMapAmountKey = "inputLocalToneMapAmount";
inline constexpr const char* kVLInputLuminanceNoiseReductionAmountKey = "inputLuminanceNoiseReductionAmount";
inline constexpr const char* kVLInputMoireAmountKey = "inputMoireAmount";
inline constexpr const char* kVLInputNeutralChromaticityXKey = "inputNeutralChromaticityX";
inline constexpr const char* kVLInputNeutralChromaticityYKey = "inputNeutralChromaticityY";
inline constexpr const char* kVLInputNeutralLocationKey = "inputNeutralLocation";
inline constexpr const char* kVLInputNeutralTemperatureKey = "inputNeutralTemperature";
inline constexpr const char* kVLInputNeutralTintKey = "inputNeutralTint";
inline constexpr const char* kVLInputNoiseReductionAmountKey = "inputNoiseReductionAmount";
inline constexpr const char* kVLInputNoiseReductionContrastAmountKey = "inputNoiseReductionContrastAmount";
inline constexpr const char* kVLInputNoiseReductionDetailAmountKey = "inputNoiseReductionDetailAmount";
inline constexpr const char* kVLInputNoiseReductionSharpnessAmountKey = "inputNoiseReductionSharpnessAmount";
inline constexpr const char* kVLInputScaleFactorKey = "inputScaleFactor";
// Keys of values that can only be read.
inline constexpr const char* kVLActiveKeys = "activeKeys";  // an array of the inputs that have an effect on this file
inline constexpr const char* kVLOutputNativeSizeKey = "outputNativeSize";
inline constexpr const char* kVLPropertiesKey = "properties";
inline constexpr const char* kVLSupportedDecoderVersionsKey = "supportedDecoderVersions";
