// Writes the inputs of the development into the decoder's stages.
#include <cmath>

#include "color/temperature.h"
#include "raw/VLRAWFilterImpl.h"

namespace {

// An input of the development that only files with a certain stage have, and the stage's input that takes it as it is.
struct Link {
  std::string_view stage;
  const char *key, *stageKey = nullptr;
};
constexpr Link kLinks[] = {
    {"RAWReduceNoise", kVLInputLuminanceNoiseReductionAmountKey, "inputLNRAmount"},
    {"RAWReduceNoise", kVLInputColorNoiseReductionAmountKey, "inputCNRAmount"},
    {"RAWReduceNoise", kVLInputNoiseReductionSharpnessAmountKey, "inputSharpenAmount"},
    {"RAWReduceNoise", kVLInputNoiseReductionContrastAmountKey, "inputContrastAmount"},
    {"RAWReduceNoise", kVLInputNoiseReductionDetailAmountKey, "inputDetailAmount"},
    {"RAWReduceNoise", kVLInputMoireAmountKey, "inputMoireAmount"},
    {"RAWRadialLensCorrection", kVLInputEnableVendorLensCorrectionKey, "inputLDCExecuteFlags"},
    {"RAWAdjustExposureAndBias", kVLInputEVKey, "inputExposure"},
    {"RAWAdjustExposureAndBias", kVLInputBaselineExposureKey, "inputBaselineExposure"},
    {"RAWAdjustExposureAndBias", kVLInputBiasKey, "inputBias"},
    {"RAWProfileGainTableMap", kVLInputLocalToneMapAmountKey},
    {"RAWAdjustColorTRC", kVLInputBoostKey, "inputBoostAmount"},
    {"RAWAdjustColorTRC", kVLInputBoostShadowAmountKey, "inputBoostShadowAmount"},
    {"RAWGamutMap", kVLInputDisableGamutMapKey},
};

// Lets the tone curve end beyond white. Its slope at the end is that of a straight line to the end, from the point at
// 0.7 on the curve's tangent at 0.5.
void extendToneCurve(VLFilter& curve, double amount) {
  const double y3 = curve.valueForKey("inputTRCy3")->doubleValue(), s3 = curve.valueForKey("inputTRCs3")->doubleValue();
  const double y4 = amount * 0.25 + 1;
  curve.setValue(y4, "inputTRCy4");
  curve.setValue((y4 - (y3 + (1 - 0.8) * s3)) / (1 - 0.7), "inputTRCs4");
}

// Adapts the tone curve to a positive baseline exposure, which takes much of the highlights beyond 1. The curve then
// only reaches white where the sensor clips, and leaves room for the highlights below. With an extended dynamic range,
// less of this is needed.
void lengthenShoulder(VLFilter& curve, double baseline, double extended) {
  constexpr double kLeastBaseline = 0.25;  // from this value on, the slope at 1 changes fully
  baseline = within(baseline, 0, 3);       // with larger values, or other factors below, the curve would fall
  const double share = std::max(1 - extended, 0.0);
  if (baseline == 0 || share == 0) return;
  const auto change = [&](const char* key, double factor, double offset) {
    curve.setValue(curve.valueForKey(key)->doubleValue() * factor + offset, key);
  };
  const double room = 0.08 * baseline, ofSlope = share * std::min(baseline / kLeastBaseline, 1.0);
  change("inputTRCy3", 1, -0.6 * room * share);
  change("inputTRCs3", 1 - 1.6 * room * share, 0);
  change("inputTRCy4", 1, -room * share);
  change("inputTRCs4", 1 - ofSlope, ofSlope * room / (std::exp2(baseline) - 1));
}

}  // namespace

double VLRAWFilterImpl::extendedRangeAmount() const { return within(inputEnableEDRMode->floatValue(), 0, 2); }

void VLRAWFilterImpl::writeInputs(VLFilter& stage) {
  const std::string_view name = stage.isa().name;
  for (const Link& link : kLinks)
    if (link.stage == name && link.stageKey) stage.setValue(valueForKey(link.key), link.stageKey);
  if (hasInput(stage, kVLInputScaleFactorKey)) stage.setValue(inputScaleFactor, kVLInputScaleFactorKey);

  const double extended = extendedRangeAmount();
  if (name == "RAWConvert") {
    const LXChromaticity white = whitePoint();
    stage.setValue(BWArray::of(white.x, white.y), "inputNeutral");
    stage.setValue(int{!inputDisableHighlightRecovery->boolValue()}, "inputShouldRecoverHighlights");
  } else if (name == "RAWProfileGainTableMap") {
    stage.setValue(inputLocalToneMapAmount->doubleValue() * (1 - 0.2 * extended), "inputStrength");
  } else if (name == "RAWAdjustColorTRC") {
    if (extended > 0) extendToneCurve(stage, extended);
    const auto baseline = decoderValue("RAWAdjustExposureAndBias", kVLInputBaselineExposureKey);
    lengthenShoulder(stage, baseline->doubleValue(), extended);
  } else if (name == "RAWHueMagnet") {
    for (const char* key : kHueMagnetKeys)
      stage.setValue(inputBoost->doubleValue() * valueForKey(key)->doubleValue(), key);
  } else if (name == "RAWGamutMap" && extended > 0) {
    stage.setValue(2 * extended + 1, "inputGamutMapMax");
  }
}

const VLRAWFilterImpl::Filters& VLRAWFilterImpl::filters() {
  if (!filters_.empty()) return filters_;
  for (const auto& stage : decoderFilters()) {
    if (isStage(stage, "RAWDemosaicFilter")) continue;  // inputImage() is demosaiced already
    if (isStage(stage, "RAWGamutMap") && inputDisableGamutMap->boolValue()) continue;
    filters_.push_back(as<VLFilter>(stage->copy()));
    writeInputs(*filters_.back());
    if (isStage(stage, "RAWLinearSpacePlaceholder") && inputLinearSpaceFilter)
      filters_.push_back(inputLinearSpaceFilter.get());
  }
  if (isRawSource_) return filters_;

  completeWhitePoint();
  const auto m = VL::tempTint_to_matrix(inputNeutralTemperature->doubleValue(), inputNeutralTint->doubleValue());
  filters_ = {filterWithName("VLExposureAdjust", {{kVLInputEVKey, inputEV}}),
              filterWithName("VLColorMatrix", {{"inputRVector", vec(m[0], m[1], m[2])},
                                               {"inputGVector", vec(m[3], m[4], m[5])},
                                               {"inputBVector", vec(m[6], m[7], m[8])}})};
  return filters_;
}

// The value that the decoder has set for an input of a stage; nil when the file has no such stage.
Ref<BWObject> VLRAWFilterImpl::decoderValue(std::string_view className, const char* key) {
  for (const auto& stage : decoderFilters())
    if (isStage(stage, className)) return stage->valueForKey(key);
  return nullptr;
}

Ref<BWArray> VLRAWFilterImpl::activeKeys() {
  const auto keys = BWArray::of(kVLInputEVKey, kVLInputEnableSharpeningKey, kVLInputNeutralLocationKey);
  const auto add = [&](const Any& key) {
    if (!keys->contains(key.get())) keys->push_back(key);
  };
  for (const char* key : kWhitePointKeys) add(key);
  for (const auto& stage : decoderFilters())
    for (const Link& link : kLinks)
      if (isStage(stage, link.stage)) add(link.key);
  const int version = (*rawDictionary())["version"]->intValue();
  if (version >= 6) add(kVLInputNoiseReductionAmountKey);
  if (version >= 7) add(kVLInputEnableEDRModeKey);
  return keys;
}
