// The public interface of RAW development: the typed class, and the constructors of VLFilter.
#include <unistd.h>

#include "Velorin/filter/filter-attributes.h"
#include "core/complaints.h"
#include "raw/VLRAWFilterImpl.h"

// Returns the implementation's filter itself, not a VLRAWFilter around it. The same options serve
// the image source and the filter.
Ref<VLFilter> VLFilter::filterWithImageURL(const Ref<BWURL>& url, const Ref<BWDictionary>& options) {
  // Only file URLs can be checked by path; others go straight to the image source.
  if (url->isFileURL() && access(url->path().c_str(), R_OK) != 0) {
    vl_logger_api().log(BWLog::Error, "%{public}s unable to read file %{private}@.",
                        "+[VLFilter(VLRAWFilter) filterWithImageURL:options:]", url.get());
    return nullptr;
  }
  return VLRAWFilterImpl::withImageSource(LXImageSourceCreateWithURL(url, options), options);
}

Ref<VLFilter> VLFilter::filterWithImageData(const Ref<BWData>& data, const Ref<BWDictionary>& options) {
  return VLRAWFilterImpl::withImageSource(LXImageSourceCreateWithData(data, options), options);
}

// There is no image source here, so the picture's properties have to come from the caller along
// with the buffer.
Ref<VLFilter> VLFilter::filterWithDQPixelBuffer(const Ref<DQPixelBuffer>& buffer, const Ref<BWDictionary>& properties,
                                                const Ref<BWDictionary>& options) {
  return VLRAWFilterImpl::withPixelBuffer(buffer, properties, options);
}

// Boxes the sorted names from VLRAWFilter. An empty list is returned as null, so callers must
// check for that rather than for a count of 0.
Ref<BWArray> VLFilter::supportedRawCameraModels() {
  const auto models = make<BWArray>();
  for (const auto& model : VLRAWFilter::supportedCameraModels()) models->push_back(model);
  return models->count() ? models : nullptr;
}

static constexpr VLFilterDeclaration kDeclaration{"12.0",
                                                  "15.0",
                                                  {VLFilter::StillImage, VLFilter::HighDynamicRange, VLFilter::BuiltIn},
                                                  "Develops a camera's RAW picture."};
// Being constinit, the class object is complete before any dynamic initializer runs, including the
// registrar below that takes it.
constinit BWClass VLRAWFilter::class_{"VLRAWFilter", &VLFilter::class_, &bwCreate<VLRAWFilter>, &kDeclaration,
                                      bwInLibrary};
static const BWRegistrar registrar{VLRAWFilter::class_};

// The typed class wraps an implementation that does the developing. The source is kept as well,
// because previewImage() and the mattes read from it directly, without the implementation.
Ref<VLRAWFilter> VLRAWFilter::_filterWithImageSource(const Ref<LXImageSource>& source,
                                                     const Ref<BWDictionary>& options) {
  const auto filter = make<VLRAWFilter>();
  filter->filterImplementation_ = VLRAWFilterImpl::withImageSource(source, options);
  filter->source_ = source;
  return filter;
}

Ref<VLRAWFilter> VLRAWFilter::filterWithImageURL(const Ref<BWURL>& url, const Ref<BWDictionary>&) {
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithURL(url, nullptr, &error);
  if (error) complain("No image can be read from %@: %s", url, error->localizedDescription());
  auto filter = _filterWithImageSource(source);
  filter->url_ = url;
  return filter;
}

// The hint travels in the options, which both the image source and the implementation receive. An
// empty hint is passed as a null value, not as an empty string. Data and hint are stored so that
// copy() can hand them on.
Ref<VLRAWFilter> VLRAWFilter::filterWithImageData(const Ref<BWData>& data, std::string_view hint) {
  const Ref<BWDictionary> options = {{kLXImageSourceTypeIdentifierHint, hint.empty() ? nullptr : Any(hint)}};
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithData(data, options, &error);
  if (error) complain("No image can be read from the data: %s", error->localizedDescription());
  auto filter = _filterWithImageSource(source, options);
  filter->data_ = data;
  filter->hint_ = hint;
  return filter;
}

// Leaves source_ unset, as a pixel buffer has no file behind it. The preview and the mattes depend
// on that source.
Ref<VLRAWFilter> VLRAWFilter::filterWithDQPixelBuffer(const Ref<DQPixelBuffer>& buffer,
                                                      const Ref<BWDictionary>& properties) {
  const auto filter = make<VLRAWFilter>();
  filter->filterImplementation_ = VLRAWFilterImpl::withPixelBuffer(buffer, properties, nullptr);
  return filter;
}

// Sorted by character code, so capitals come before small letters. The versions that come with the
// cameras are dropped.
std::vector<std::string> VLRAWFilter::supportedCameraModels() {
  const auto cameras = CreateListOfSupportedCamerasAndVersions();
  std::vector<std::string> models;
  for (const auto& camera : *cameras) models.push_back(camera.first);
  std::ranges::sort(models);
  return models;
}

// Null until one of the factory methods has set an implementation.
Ref<VLImage> VLRAWFilter::output() { return filterImplementation_ ? filterImplementation_->outputImage() : nullptr; }

// The adjustable inputs belong to the implementation, so its class attributes are merged with
// those of this filter.
Ref<BWDictionary> VLRAWFilter::attributes() const {
  const auto all = classAttributesForClass(&VLRAWFilterImpl::class_);
  all->addEntriesFrom(*VLFilter::attributes());
  return all;
}

// The implementation is copied, so that settings changed on one filter don't reach the other. The
// source, URL and data are only inputs, and both filters refer to the same ones.
Ref<BWObject> VLRAWFilter::copy() const {
  const auto other = as<VLRAWFilter>(VLFilter::copy());
  if (!other) return nullptr;
  other->filterImplementation_ = as<VLFilter>(filterImplementation_->copy());
  other->source_ = source_;
  other->url_ = url_;
  other->data_ = data_;
  other->hint_ = hint_;
  return other;
}

// Passes a setting on to the implementation, which holds the values. The version key is the
// exception and stays with VLFilter; valueForUndefinedKey() must make the same exception, or a
// version would be written in one place and read from another. changed() comes last, when the new
// value is already in place.
void VLRAWFilter::setValueForUndefinedKey(Any value, std::string_view key) {
  if (key == kVLInputVersionKey) return VLFilter::setValueForUndefinedKey(value, key);
  filterImplementation_->setValue(value, key);
  changed(key);
}

Ref<BWObject> VLRAWFilter::valueForUndefinedKey(std::string_view key) const {
  return key == kVLInputVersionKey ? VLFilter::valueForUndefinedKey(key) : filterImplementation_->valueForKey(key);
}

// The typed getters read straight from the implementation, so they need one to be set.
Ref<BWObject> VLRAWFilter::get(const char* key) const { return filterImplementation_->valueForKey(key); }
// Goes through this filter's own setValue(): writing to the implementation directly would skip
// changed().
void VLRAWFilter::set(const char* key, Any value) { setValue(std::move(value), key); }
// A setting counts as supported while its key is among the implementation's active keys. The list
// is fetched on each call, so an answer isn't kept when the implementation's list changes.
bool VLRAWFilter::isActive(const char* key) const {
  return as<BWArray>(get(kVLActiveKeys))->contains(BWString::box(key).get());
}

// Defines a getter and a setter for one key. Values are passed on as they are; no range is checked
// here.
#define NUMBER(getter, setter, key)                                    \
  float VLRAWFilter::getter() const { return get(key)->floatValue(); } \
  void VLRAWFilter::setter(float value) { set(key, value); }
// AMOUNT(sharpness, Sharpness, key) defines sharpnessAmount(), setSharpnessAmount() and
// isSharpnessSupported(). Both spellings are needed because the preprocessor can't change the case
// of a letter.
#define AMOUNT(name, Name, key)                \
  NUMBER(name##Amount, set##Name##Amount, key) \
  bool VLRAWFilter::is##Name##Supported() const { return isActive(key); }
// Method and key names don't always match: exposure is stored under the EV key, and sharpness,
// contrast and detail under noise reduction keys. Pairing a method with the wrong key would still
// compile.
NUMBER(scaleFactor, setScaleFactor, kVLInputScaleFactorKey)
NUMBER(exposure, setExposure, kVLInputEVKey)
NUMBER(baselineExposure, setBaselineExposure, kVLInputBaselineExposureKey)
NUMBER(shadowBias, setShadowBias, kVLInputBiasKey)
NUMBER(boostAmount, setBoostAmount, kVLInputBoostKey)
NUMBER(boostShadowAmount, setBoostShadowAmount, kVLInputBoostShadowAmountKey)
NUMBER(neutralTemperature, setNeutralTemperature, kVLInputNeutralTemperatureKey)
NUMBER(neutralTint, setNeutralTint, kVLInputNeutralTintKey)
AMOUNT(luminanceNoiseReduction, LuminanceNoiseReduction, kVLInputLuminanceNoiseReductionAmountKey)
AMOUNT(colorNoiseReduction, ColorNoiseReduction, kVLInputColorNoiseReductionAmountKey)
AMOUNT(sharpness, Sharpness, kVLInputNoiseReductionSharpnessAmountKey)
AMOUNT(contrast, Contrast, kVLInputNoiseReductionContrastAmountKey)
AMOUNT(detail, Detail, kVLInputNoiseReductionDetailAmountKey)
AMOUNT(moireReduction, MoireReduction, kVLInputMoireAmountKey)
AMOUNT(localToneMap, LocalToneMap, kVLInputLocalToneMapAmountKey)

float VLRAWFilter::extendedDynamicRangeAmount() const { return get(kVLInputEnableEDRModeKey)->floatValue(); }
// The key reads like a switch but holds an amount, which is passed through within() with the
// limits 0 and 2 first.
void VLRAWFilter::setExtendedDynamicRangeAmount(float amount) {
  set(kVLInputEnableEDRModeKey, static_cast<float>(within(amount, 0, 2)));
}
int VLRAWFilter::orientation() const { return get(kVLInputImageOrientationKey)->intValue(); }
void VLRAWFilter::setOrientation(int orientation) { set(kVLInputImageOrientationKey, orientation); }
bool VLRAWFilter::isDraftModeEnabled() const { return get(kVLInputAllowDraftModeKey)->boolValue(); }
void VLRAWFilter::setDraftModeEnabled(bool on) { set(kVLInputAllowDraftModeKey, on); }
// The stored key means the opposite, so getter and setter both negate: switching recovery on
// stores 0. Without an implementation the answer is false, not the negation of a missing value.
bool VLRAWFilter::isHighlightRecoveryEnabled() const {
  return filterImplementation_ && !get(kDisableHighlightRecoveryKey)->boolValue();
}
void VLRAWFilter::setHighlightRecoveryEnabled(bool on) { set(kDisableHighlightRecoveryKey, int{!on}); }
// Negated in the same way as highlight recovery.
bool VLRAWFilter::isGamutMappingEnabled() const {
  return filterImplementation_ && !get(kVLInputDisableGamutMapKey)->boolValue();
}
void VLRAWFilter::setGamutMappingEnabled(bool on) { set(kVLInputDisableGamutMapKey, int{!on}); }
// Supported and enabled are separate questions: this one looks at the active keys, the next at the
// stored value.
bool VLRAWFilter::isLensCorrectionSupported() const { return isActive(kVLInputEnableVendorLensCorrectionKey); }
bool VLRAWFilter::isLensCorrectionEnabled() const { return get(kVLInputEnableVendorLensCorrectionKey)->boolValue(); }
void VLRAWFilter::setLensCorrectionEnabled(bool on) { set(kVLInputEnableVendorLensCorrectionKey, on); }
Ref<VLFilter> VLRAWFilter::linearSpaceFilter() const { return as<VLFilter>(get(kVLInputLinearSpaceFilter)); }
void VLRAWFilter::setLinearSpaceFilter(const Ref<VLFilter>& filter) { set(kVLInputLinearSpaceFilter, filter); }

LXPoint VLRAWFilter::neutralChromaticity() const {
  return {get(kVLInputNeutralChromaticityXKey)->floatValue(), get(kVLInputNeutralChromaticityYKey)->floatValue()};
}
// Two separate writes, each with its own notification. Between them the implementation holds the
// new x with the old y.
void VLRAWFilter::setNeutralChromaticity(LXPoint white) {
  set(kVLInputNeutralChromaticityXKey, white.x);
  set(kVLInputNeutralChromaticityYKey, white.y);
}
LXPoint VLRAWFilter::neutralLocation() const { return as<VLVector>(get(kVLInputNeutralLocationKey))->LXPointValue(); }
void VLRAWFilter::setNeutralLocation(LXPoint point) { set(kVLInputNeutralLocationKey, point); }

// Read from an output key, so there is no setter. X is the width and Y the height.
LXSize VLRAWFilter::nativeSize() const {
  const auto size = as<VLVector>(get(kVLOutputNativeSizeKey));
  return {size->X(), size->Y()};
}
Ref<BWDictionary> VLRAWFilter::properties() const { return as<BWDictionary>(get(kVLPropertiesKey)); }
std::string VLRAWFilter::decoderVersion() const { return as<BWString>(get(kVLInputDecoderVersionKey))->str(); }
void VLRAWFilter::setDecoderVersion(std::string_view version) { set(kVLInputDecoderVersionKey, version); }

// Keeps the implementation's order but drops versions that aren't in the public list. If the
// implementation offers 8, an unlisted one and 7, the result is 8 and 7.
std::vector<std::string> VLRAWFilter::supportedDecoderVersions() const {
  constexpr std::string_view kPublic[] = {VLRAWDecoderVersion8,    VLRAWDecoderVersion8DNG, VLRAWDecoderVersion7,
                                          VLRAWDecoderVersion7DNG, VLRAWDecoderVersion6,    VLRAWDecoderVersion6DNG};
  const auto all = as<BWArray>(get(kVLSupportedDecoderVersionsKey));
  std::vector<std::string> versions;
  for (const auto& version : *all)
    if (std::ranges::count(kPublic, version->description())) versions.push_back(version->description());
  // Callers can rely on at least one entry, even if no public version fits.
  if (versions.empty()) versions.push_back(VLRAWDecoderVersionNone);
  return versions;
}

// Takes the thumbnail of the source's first image, so the settings of this filter have no effect
// on it. Null if there is none.
Ref<VLImage> VLRAWFilter::previewImage() const {
  const auto preview = LXImageSourceCreateThumbnailAtIndex(as<LXImageSource>(source_), 0);
  return preview ? VLImage::imageWithLXImage(preview) : nullptr;
}

// The key, set to true, asks for an auxiliary image of the first picture instead of the picture
// itself. All mattes below differ only in this key, and like the preview they bypass the
// implementation and its settings.
Ref<VLImage> VLRAWFilter::auxImageWithKey(const char* key) const {
  return VLImage::imageWithLXImageSource(as<LXImageSource>(source_), 0, {{key, true}});
}
Ref<VLImage> VLRAWFilter::portraitEffectsMatte() const {
  return auxImageWithKey(kVLImageAuxiliaryPortraitEffectsMatte);
}
Ref<VLImage> VLRAWFilter::semanticSegmentationSkinMatte() const {
  return auxImageWithKey(kVLImageAuxiliarySemanticSegmentationSkinMatte);
}
Ref<VLImage> VLRAWFilter::semanticSegmentationHairMatte() const {
  return auxImageWithKey(kVLImageAuxiliarySemanticSegmentationHairMatte);
}
Ref<VLImage> VLRAWFilter::semanticSegmentationGlassesMatte() const {
  return auxImageWithKey(kVLImageAuxiliarySemanticSegmentationGlassesMatte);
}
Ref<VLImage> VLRAWFilter::semanticSegmentationSkyMatte() const {
  return auxImageWithKey(kVLImageAuxiliarySemanticSegmentationSkyMatte);
}
Ref<VLImage> VLRAWFilter::semanticSegmentationTeethMatte() const {
  return auxImageWithKey(kVLImageAuxiliarySemanticSegmentationTeethMatte);
}
