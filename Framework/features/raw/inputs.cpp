// The defaults of the inputs, and which cached results a change of an input invalidates.
#include <cmath>

#include "Basework/DeepCopy.h"
#include "core/log.h"
#include "raw/VLRAWFilterImpl.h"

namespace {

// Truths and Integers ignore differences that don't matter to an input: as truths, a 2 set over a
// 1 is no change. If either side is null, the two are compared as objects whatever the kind.
enum class Equality { Objects, Truths, Integers };
// How much of the cache a change makes stale. InputImage includes the filters, because
// invalidateInputImage() drops both. Nothing suits inputs that output() reads afresh at each call,
// such as the orientation, which it applies after the filters.
enum class Drops { Nothing, Filters, InputImage };
struct Setter {
  std::string_view key;
  Equality equality;
  Drops drops;
};
// Inputs that aren't listed are compared as objects, and invalidate the filters.
constexpr Setter kSetters[] = {
    {kVLInputNoiseReductionAmountKey, Equality::Objects, Drops::InputImage},
    {kVLInputEnableEDRModeKey, Equality::Objects, Drops::InputImage},
    {kVLInputLocalToneMapAmountKey, Equality::Objects, Drops::InputImage},
    {kVLInputEnableSharpeningKey, Equality::Truths, Drops::InputImage},
    {kVLInputEnableChromaticNoiseTrackingKey, Equality::Truths, Drops::InputImage},
    {kVLInputAllowDraftModeKey, Equality::Truths, Drops::InputImage},
    {kVLInputScaleFactorKey, Equality::Objects, Drops::InputImage},
    {kVLInputImageOrientationKey, Equality::Integers, Drops::Nothing},
    {kReturnDemosaicedKey, Equality::Integers, Drops::Nothing},
    {kVLInputIgnoreImageOrientationKey, Equality::Truths, Drops::Nothing},
};

bool areEqual(const Ref<BWObject>& a, const Ref<BWObject>& b, Equality equality) {
  if (!a || !b || equality == Equality::Objects) return bwEqual(a.get(), b.get());
  return equality == Equality::Truths ? a->boolValue() == b->boolValue() : a->integerValue() == b->integerValue();
}

// Inputs whose first value comes from the decoder. They keep their values when the defaults are set again.
constexpr std::pair<const char*, const char*> kDecoderDefaults[] = {
    {kVLInputLuminanceNoiseReductionAmountKey, kLXImageSourceLuminanceNoiseReductionAmount},
    {kVLInputColorNoiseReductionAmountKey, kLXImageSourceColorNoiseReductionAmount},
    {kVLInputNoiseReductionContrastAmountKey, kLXImageSourceNoiseReductionContrastAmount},
    {kVLInputNoiseReductionDetailAmountKey, kLXImageSourceNoiseReductionDetailAmount},
    {kVLInputNoiseReductionSharpnessAmountKey, kLXImageSourceNoiseReductionSharpnessAmount},
    {kVLInputMoireAmountKey, kLXImageSourceChromaBlurMoireAmount},
    {kVLInputEnableEDRModeKey, kLXImageSourceUseEDRMode},
    {kReturnDemosaicedKey, kLXImageSourceReturnDemosaiced},
};

bool isWhitePointKey(std::string_view key) { return std::ranges::count(kWhitePointKeys, key) > 0; }

}  // namespace

Ref<BWDictionary> VLRAWFilterImpl::customAttributes() const {
  const auto versions = BWArray::of(0, 1, 2, 3, 4, 5, 6, 7, 8);
  return {{kVLInputDecoderVersionKey, BWDictionary::of({{kLXImageSourceRawReconstructionMethodVersions, versions}})}};
}

// Orientations run from 1 to 8, so a stored 0 becomes 1 and a 12 becomes 8.
int VLRAWFilterImpl::defaultImageOrientation() const {
  return std::clamp((*baseImageProperties_)[kLXImagePropertyOrientation]->intValue(), 1, 8);
}

// Fills the decoder's own defaults first, because rawDictionary(), read further down, sends the
// noise and moire inputs to the decoder through rawOptions(). The Ref held in `decoder` outlives
// the cached dictionary, which setting another version drops.
void VLRAWFilterImpl::setDefaults() {
  const auto decoder = rawReconstructionDefaultsDictionary();
  const auto fill = [&](const char* key, const Any& value) {
    if (!valueForKey(key)) setValue(value, key);
  };
  for (const auto& [key, decoderKey] : kDecoderDefaults) fill(key, (*decoder)[decoderKey]);
  // Tests one bit of the features. The correction starts enabled only if it is expected and the
  // decoder doesn't disable it.
  const bool expected =
      (*decoder)[kLXImageSourceVendorLensCorrectionFeatures]->intValue() & kLXLensCorrectionIsExpected;
  fill(kVLInputEnableVendorLensCorrectionKey,
       int{expected && !(*decoder)[kLXImageSourceDisableVendorLensDistortionCorrection]->boolValue()});

  // All defaults are read before the first is set, because setting one would make the decoder work them out again.
  const auto versions = supportedDecoderVersions();
  // The orientation has its own entry although setting the ignore flag derives it: when the flag
  // is false already, setValue() returns early and would leave an orientation that was set before.
  std::vector<BWDictionary::Entry> values = {
      {kVLInputIgnoreImageOrientationKey, false},
      {kVLInputEnableChromaticNoiseTrackingKey, true},
      {kVLInputNoiseReductionAmountKey, 0.0},
      {kVLInputEnableSharpeningKey, true},
      {kVLInputAllowDraftModeKey, false},
      {kVLInputScaleFactorKey, 1.0},
      {kVLInputBoostKey, 1.0},
      {kVLInputBoostShadowAmountKey, (*rawDictionary())["bsamt"]},
      {kVLInputImageOrientationKey, defaultImageOrientation()},
      {kVLInputDecoderVersionKey, (*versions)[versions->count() - 1]},
      {kVLInputEVKey, 0.0},
      {kVLInputBaselineExposureKey, decoderValue("RAWAdjustExposureAndBias", "inputBaselineExposure")},
      {kVLInputBiasKey, decoderValue("RAWAdjustExposureAndBias", "inputBias")},
      {kVLInputDisableGamutMapKey, false},
      {kDisableHighlightRecoveryKey, false},
      {kVLInputLocalToneMapAmountKey, decoderValue("RAWProfileGainTableMap", "inputStrength")}};
  for (const char* key : kHueMagnetKeys) values.push_back({key, decoderValue("RAWHueMagnet", key)});
  const LXChromaticity white = defaultWhitePoint();
  for (const auto& [key, value] : values) setValue(value, key);
  setWhitePoint(white);
}

// Keys with setters of their own leave first. Other known inputs are compared with the stored
// value before anything is dropped or stored, so setting an equal value keeps the caches and tells
// no observer.
void VLRAWFilterImpl::setValue(Any value, std::string_view key) {
  if (key == kVLInputImageKey) return;  // the image always comes from the source, and can't be set
  if (key == kVLInputDecoderVersionKey) return setInputDecoderVersion(value);
  if (isWhitePointKey(key)) return setWhitePointValue(value, key);
  if (key == kVLInputNeutralLocationKey) return setTempTintAtPoint(as<VLVector>(value)->LXPointValue());
  if (!hasInput(*this, key)) return VLFilter::setValue(value, key);

  // NaN is caught first, since a range check can't order it; it becomes 1, the full size. Limiting
  // the value before the comparison means that 1.5 set over 1 changes nothing.
  if (key == kVLInputScaleFactorKey && value)
    value = std::isnan(value->doubleValue()) ? 1.0 : within(value->doubleValue(), 0, 1);
  const auto* found = std::ranges::find(kSetters, key, &Setter::key);
  const Setter setter = found != std::end(kSetters) ? *found : Setter{key, Equality::Objects, Drops::Filters};
  if (areEqual(value, VLFilter::valueForKey(key), setter.equality)) return;
  // Invalidates results before observers are told of the change, because they may ask for the output.
  if (setter.drops == Drops::Filters) invalidateFilters();
  if (setter.drops == Drops::InputImage) invalidateInputImage();
  VLFilter::setValue(value, key);
  // Ignoring the orientation stores 1, and no longer ignoring it brings back the file's own, so an
  // orientation set before is replaced either way.
  if (key == kVLInputIgnoreImageOrientationKey)
    setValue(value->boolValue() ? 1 : defaultImageOrientation(), kVLInputImageOrientationKey);
}

// Works on strings, because supportedDecoderVersions() lists strings: the number 8 becomes "8"
// before the lookup. A null or unlisted version leaves the present one in place, which is logged
// as such only if the decoder lists some version.
void VLRAWFilterImpl::setInputDecoderVersion(Any version) {
  constexpr const char* kCaller = "-[VLRAWFilterImpl(CustomAccessors) setInputDecoderVersion:]";
  if (as<BWNumber>(version)) version = version->description();
  if (version && !as<BWString>(version)) vl_logger_api().log(BWLog::Error, "%{public}s Invalid argument type", kCaller);
  const auto supported = supportedDecoderVersions();
  if (!version || !supported->contains(version.get())) {
    if (supported->count())
      vl_logger_api().log(
          BWLog::Error,
          "%{public}s The file does not support version %{public}@. The version %{public}@ will be used instead.",
          kCaller, version.get(), inputDecoderVersion.object().get());
    return;
  }
  if (bwEqual(version.get(), inputDecoderVersion.get())) return;
  // These defaults were requested for the former version, so they go together with the image and
  // the filters, before VLFilter::setValue() can tell observers.
  reconstructionDefaults_ = nullptr;
  invalidateInputImage();
  VLFilter::setValue(version, kVLInputDecoderVersionKey);
  changed(kVLOutputNativeSizeKey);
}

// Reading only fills caches, so this is constant for callers.
Ref<BWObject> VLRAWFilterImpl::valueForKey(std::string_view key) const {
  return const_cast<VLRAWFilterImpl*>(this)->derivedValue(key);
}

Ref<BWObject> VLRAWFilterImpl::derivedValue(std::string_view key) {
  if (key == kVLInputImageKey) return inputImage();
  // A location is not stored: setting one only picks a white point through setTempTintAtPoint(),
  // so reading gives an empty vector.
  if (key == kVLInputNeutralLocationKey) return make<VLVector>();
  // A deep copy keeps callers from changing the dictionary that the size and the orientation are
  // read from.
  if (key == kVLPropertiesKey) return bwDeepCopy(baseImageProperties_);
  if (key == kVLSupportedDecoderVersionsKey) return supportedDecoderVersions();
  if (key == kVLActiveKeys) return activeKeys();
  if (isWhitePointKey(key)) completeWhitePoint();
  return VLFilter::valueForKey(key);
}
