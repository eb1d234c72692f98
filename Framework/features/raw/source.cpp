// The source of the image, and the requests to its decoder.
#include "Basework/Null.h"
#include "Codexa/RAW/CameraColors.h"
#include "core/complaints.h"
#include "raw/VLRAWFilterImpl.h"

namespace {

// In the order in which they are set: some overrule others.
// clang-format off
constexpr const char* kOptionKeys[] = {
    kVLInputNeutralTemperatureKey, kVLInputNeutralTintKey, kVLInputNeutralChromaticityXKey,
    kVLInputNeutralChromaticityYKey, kVLInputBoostKey, kVLInputAllowDraftModeKey, kVLInputScaleFactorKey,
    kVLInputIgnoreImageOrientationKey, kVLInputImageOrientationKey, kVLInputDecoderVersionKey,
    kVLInputEnableChromaticNoiseTrackingKey, kVLInputEnableSharpeningKey, kVLInputEnableVendorLensCorrectionKey,
    kVLInputNoiseReductionAmountKey, kVLInputLuminanceNoiseReductionAmountKey, kVLInputColorNoiseReductionAmountKey,
    kVLInputNoiseReductionSharpnessAmountKey, kVLInputNoiseReductionContrastAmountKey,
    kVLInputNoiseReductionDetailAmountKey, kVLInputBoostShadowAmountKey, kVLInputBiasKey, kVLInputBaselineExposureKey,
    kVLInputDisableGamutMapKey, kVLInputLinearSpaceFilter, kVLInputMoireAmountKey, kVLInputEVKey,
    kRequestedRavelinModeKey, kDisableHighlightRecoveryKey, kHueMagnetKeys[0], kHueMagnetKeys[1], kHueMagnetKeys[2],
    kHueMagnetKeys[3], kHueMagnetKeys[4], kHueMagnetKeys[5], kReturnDemosaicedKey, kVLInputEnableEDRModeKey,
    kVLInputLocalToneMapAmountKey};
// clang-format on

const char* matteOptionNameFromOptions(const Ref<BWDictionary>& options) {
  // The first match in this order wins, so a request for several mattes gives one. A null result
  // makes output() develop the main picture.
  for (const char* key :
       {kVLImageAuxiliaryPortraitEffectsMatte, kVLImageAuxiliarySemanticSegmentationSkinMatte,
        kVLImageAuxiliarySemanticSegmentationHairMatte, kVLImageAuxiliarySemanticSegmentationTeethMatte,
        kVLImageAuxiliarySemanticSegmentationGlassesMatte, kVLImageAuxiliarySemanticSegmentationSkyMatte,
        kVLImageAuxiliaryHDRGainMap})
    if (bwEqual((*options)[key].get(), BWNumber::yes().get())) return key;
  return nullptr;
}

// Makes a stage's filter. Codexa knows neither filters nor vectors, so it gives the name of a class and arrays of
// numbers.
Ref<VLFilter> stageOf(const BWDictionary& description) {
  const auto stage = VLFilter::filterWithName(description["class"]->description());
  for (const auto& [key, value] : *as<BWDictionary>(description["inputs"])) {
    // The input's declared class decides the form: a VLVector input gets its numbers as a vector,
    // any other input the value as it came.
    const std::string_view className = VLFilterClassInfo::of(stage->isa()).input(key)->declaration->className;
    const auto numbers = LXNumbersOf(value);
    stage->setValue(
        className == "VLVector" ? Any(VLVector::vectorWithValues(numbers.data(), numbers.size())) : Any(value), key);
  }
  return stage;
}

// A small copy, which contexts cache while the settings change.
Ref<VLImage> reduced(const Ref<VLImage>& image) {
  constexpr double kLongerSide = 1024;
  if (!image) return nullptr;
  const auto [x, y, width, height] = image->extent();
  // Never enlarges: 6000 by 4000 has the scale 1024 / 6000 and gives 1024 by 683, while 800 by 600
  // keeps its size. The 1.0 inside the max avoids a division by zero for an empty image, and `to`
  // keeps each side at one pixel or more.
  const double scale = std::min(1.0, kLongerSide / std::max({width, height, 1.0}));
  const LXRect to{0, 0, std::max(1.0, std::round(width * scale)), std::max(1.0, std::round(height * scale))};
  return laidOver(image, to)->imageByCroppingToRect(to)->imageByInsertingIntermediate(true);
}

}  // namespace

Ref<VLRAWFilterImpl> VLRAWFilterImpl::withImageSource(const Ref<LXImageSource>& source,
                                                      const Ref<BWDictionary>& options) {
  const auto properties =
      LXImageSourceCopyPropertiesAtIndex(source, 0, {{kLXImageSourceShouldUseRawDataForFullSize, true}});
  if (!properties) return nullptr;
  const auto filter = make<VLRAWFilterImpl>();
  filter->imageSource_ = source;
  filter->isRawSource_ = LXImageTypeIsRAW(LXImageSourceGetType(source));
  // The source and its kind must be set before this, because setDefaults() already asks the
  // decoder through them.
  filter->start(properties, options);
  return filter;
}

Ref<VLRAWFilterImpl> VLRAWFilterImpl::withPixelBuffer(const Ref<DQPixelBuffer>& buffer,
                                                      const Ref<BWDictionary>& properties,
                                                      const Ref<BWDictionary>& options) {
  const auto image = properties ? LXRAWCreateSensorImage(buffer) : nullptr;
  if (!image) return nullptr;
  const auto filter = make<VLRAWFilterImpl>();
  filter->pixelBuffer_ = buffer;
  filter->bufferImage_ = image;
  filter->isRawSource_ = true;
  filter->start(as<BWDictionary>(properties->copy()), options);
  return filter;
}

// Sets the defaults first and lays the options over them through setValue(), so that options are
// limited and compared like any later change. The type hint has to come before, because
// rawOptions() sends it with each request.
void VLRAWFilterImpl::start(const Ref<BWDictionary>& properties, const Ref<BWDictionary>& options) {
  baseImageProperties_ = properties;
  typeIdentifierHint_ = (*options)[kLXImageSourceTypeIdentifierHint];
  setDefaults();
  for (const char* key : kOptionKeys)
    if (const auto value = (*options)[key]) setValue(value, key);
  matteOption_ = matteOptionNameFromOptions(options);
}

// A copy always develops the main image, even if this filter returns one of the file's mattes.
Ref<BWObject> VLRAWFilterImpl::copy() const {
  // The caches stay behind, so the copy decodes for itself and makes its own stages.
  // `baseImageProperties_` can be shared, because outputProperties() edits a copy of it.
  const auto other = make<VLRAWFilterImpl>();
  other->imageSource_ = imageSource_;
  other->pixelBuffer_ = pixelBuffer_;
  other->bufferImage_ = bufferImage_;
  other->isRawSource_ = isRawSource_;
  other->baseImageProperties_ = baseImageProperties_;
  other->typeIdentifierHint_ = typeIdentifierHint_;
  // Goes round both overrides: reading must not derive the missing white point form, and setting
  // must not clear one form when the other arrives.
  for (const char* key : kOptionKeys) other->VLFilter::setValue(VLFilter::valueForKey(key), key);
  // The filter is copied, because both developments set its input image, maybe on two threads.
  if (inputLinearSpaceFilter) other->inputLinearSpaceFilter = as<VLFilter>(inputLinearSpaceFilter->copy());
  return other;
}

Ref<BWDictionary> VLRAWFilterImpl::sourceProperties(const Ref<BWDictionary>& options) const {
  return pixelBuffer_ ? LXRAWCopyProperties(pixelBuffer_, baseImageProperties_, options)
                      : LXImageSourceCopyPropertiesAtIndex(imageSource_, 0, options);
}

// The request depends on the decoder version and on no other input, which is why
// setInputDecoderVersion() clears this cache and invalidateFilters() doesn't. The result refers to
// the member itself, so a caller that sets inputs meanwhile should hold its own Ref, as
// setDefaults() does.
const Ref<BWDictionary>& VLRAWFilterImpl::rawReconstructionDefaultsDictionary() {
  if (isRawSource_ && !reconstructionDefaults_) {
    const auto properties = sourceProperties({{kLXImageSourceRawReconstructionDefaults, true},
                                              {kLXImageSourceShouldExtendRaw, true},
                                              {kLXImageSourceShouldUseMethodVersion, inputDecoderVersion},
                                              {kLXImageSourceShouldUseRawDataForFullSize, true}});
    reconstructionDefaults_ = as<BWDictionary>((*properties)[kLXImageSourceRawReconstructionOptions]);
  }
  return reconstructionDefaults_;
}

const Ref<BWDictionary>& VLRAWFilterImpl::rawDictionary() {
  if (isRawSource_ && !rawDictionary_) {
    rawDictionary_ = as<BWDictionary>((*sourceProperties(rawOptions()))[kLXImagePropertyRawDictionary]);
    const auto descriptions = as<BWArray>((*rawDictionary_)["filters"]), stages = make<BWArray>();
    // Replaces the descriptions by live filters once for each dictionary, inside the branch that
    // fetched it. A second pass would find filters where it expects descriptions.
    for (const auto& description : *descriptions) stages->push_back(stageOf(*as<BWDictionary>(description)));
    rawDictionary_->set("filters", stages);
  }
  return rawDictionary_;
}

// Returns the stages themselves, not copies, so inputs set on one stay set for whoever takes the
// stages next. A caller that wants to try values copies the stage, as setTempTintAtPoint() does.
VLRAWFilterImpl::Filters VLRAWFilterImpl::decoderFilters() {
  Filters stages;
  for (const auto& stage : *as<BWArray>((*rawDictionary())["filters"])) stages.push_back(as<VLFilter>(stage));
  return stages;
}

// Keeps the decoder's order and drops versions outside 1 to below 9: 0, 6, 8 and 9 give "6" and
// "8". setDefaults() relies on the order, because it takes the last one.
Ref<BWArray> VLRAWFilterImpl::supportedDecoderVersions() {
  const auto versions = make<BWArray>();
  for (const auto& v :
       *as<BWArray>((*rawReconstructionDefaultsDictionary())[kLXImageSourceRawReconstructionMethodVersions]))
    if (v->floatValue() >= 1 && v->floatValue() < 9) versions->push_back(v->description());
  return versions;
}

// Gives 0 if the decoder lists no levels. A requested mode counts only if it is listed. Otherwise,
// with levels 1, 2 and 3, version 7 gives 2, while version 8 or draft mode gives 3.
int VLRAWFilterImpl::ravelinMode() {
  const auto levels = as<BWArray>((*rawReconstructionDefaultsDictionary())[kLXImageSourceSupportedRavelinLevels]);
  if (!levels) return 0;
  if (inputRequestedRavelinMode && levels->contains(inputRequestedRavelinMode.get()))
    return inputRequestedRavelinMode->intValue();
  const auto has = [&](const char* level) { return levels->contains(BWString::box(level).get()); };
  if (has("3") && (inputDraftMode->boolValue() || inputDecoderVersion->intValue() > 7)) return 3;
  return has("2") ? 2 : 1;
}

// How many times the decoder is to halve the image.
int VLRAWFilterImpl::subsampling() {
  if (ravelinMode() == 3 || !inputDraftMode->boolValue()) return 0;
  const float scale = inputScaleFactor->floatValue();
  // Takes the strongest halving that doesn't go below the wanted scale: 0.3 gives 1, for half the
  // size, and 0.2 gives 2, for a quarter. A scale under 0.125 stays at 3, and scaled() does the
  // rest.
  return scale <= 0.125f ? 3 : scale <= 0.25f ? 2 : scale <= 0.5f ? 1 : 0;
}

// Both rawDictionary() and inputImage() cache what these options gave. An input that is added here
// must therefore drop the filters when it changes, and the input image too if it alters the
// decoded pixels; kSetters says which.
Ref<BWDictionary> VLRAWFilterImpl::rawOptions() {
  const Ref<BWDictionary> reconstruction = {
      {kLXImageSourceShouldUseMethodVersion, inputDecoderVersion},
      {kLXImageSourceSharpenEnabled, inputEnableSharpening},
      {kLXImageSourceNoiseTransitionEnabled, inputEnableNoiseTracking},
      {kLXImageSourceNoiseReductionAmount, inputNoiseReductionAmount},
      {kLXImageSourceLuminanceNoiseReductionAmount,
       inputLuminanceNoiseReductionAmount ? inputLuminanceNoiseReductionAmount : inputNoiseReductionAmount},
      {kLXImageSourceColorNoiseReductionAmount, inputColorNoiseReductionAmount},
      {kLXImageSourceNoiseReductionSharpnessAmount, inputNoiseReductionSharpnessAmount},
      {kLXImageSourceNoiseReductionContrastAmount, inputNoiseReductionContrastAmount},
      {kLXImageSourceNoiseReductionDetailAmount, inputNoiseReductionDetailAmount},
      {kLXImageSourceChromaBlurMoireAmount, inputMoireAmount},
      {kLXImageSourceDisableVendorLensDistortionCorrection, inputEnableVendorLensCorrection},
      {kLXImageSourceUseEDRMode, inputEnableEDRMode}};
  // Level 0 gives a null extension, and level 3 a null subsample factor. Up to level 2 the
  // halvings become a power of two: 2 halvings give the factor 1 << 2 = 4.
  const int level = ravelinMode();
  return {{kLXImageSourceRawReconstructionDefaults, 1},
          {kLXImageSourceShouldExtendRaw, level ? Any(level) : nullptr},
          {kLXImageSourceShouldUseRawDataForFullSize, true},
          {kLXImageSourceRawReconstructionOptions, reconstruction},
          {kLXImageSourceShouldCache, false},
          {kLXImageSourceTypeIdentifierHint, typeIdentifierHint_},
          {kLXImageSourceSubsampleFactor, level <= 2 ? Any(1 << subsampling()) : nullptr},
          {kLXImageSourceShouldUseMethodVersion, inputDecoderVersion}};
}

// The demosaiced image; empty when the source can't be decoded.
const Ref<VLImage>& VLRAWFilterImpl::inputImage() {
  if (inputImage_) return inputImage_;
  Ref<BWError> error;
  const auto decoded =
      bufferImage_ ? bufferImage_ : LXImageSourceCreateImageAtIndex(imageSource_, 0, rawOptions(), &error);
  if (imageSource_ && !decoded) complain("No picture can be developed: %s", error->localizedDescription());
  const Ref<BWDictionary> options = {{kVLImageProperties, baseImageProperties_}, {kVLImageCacheImmediately, true}};
  if (isRawSource_) options->set(kVLImageColorSpace, BWNull::null());
  auto image = decoded ? VLImage::imageWithLXImage(decoded, options) : nullptr;
  if (const auto stages = decoderFilters(); !stages.empty() && isStage(stages[0], "RAWDemosaicFilter")) {
    const auto demosaiced = [&](const Any& draft, const Any& scale) {
      stages[0]->setValue(draft, kVLInputAllowDraftModeKey);
      stages[0]->setValue(scale, kVLInputScaleFactorKey);
      return through(*stages[0], image);
    };
    // The small copy comes first: the stage is shared with the cached dictionary, and the second
    // call leaves it with the inputs' own settings instead of the draft ones.
    smallInputImage_ = reduced(demosaiced(true, 0.5));
    image = demosaiced(inputDraftMode, inputScaleFactor);
  }
  // A failure is cached too, as an empty image, so the decoder isn't asked again until
  // invalidateInputImage() drops it.
  return inputImage_ = orEmpty(image);
}

Ref<VLImage> VLRAWFilterImpl::smallInputImage() {
  // Called for its side effect: it makes the small copy as well, which stays null without a
  // leading demosaic stage.
  inputImage();
  return smallInputImage_;
}

void VLRAWFilterImpl::invalidateFilters() {
  rawDictionary_ = nullptr;
  filters_.clear();
}

void VLRAWFilterImpl::invalidateInputImage() {
  // The two images are made in one pass, so both are dropped: with `inputImage_` still set,
  // inputImage() returns early and wouldn't refill the small one.
  invalidateFilters();
  inputImage_ = smallInputImage_ = nullptr;
}
