// From a client's options to an estimator, and from its angles to a filter.
#include "Basework/UserDefaults.h"
#include "Velorin/VLFilter.h"
#include "enhance/perspective/estimator.h"

using namespace VL::Perspective;

namespace {

using Config = VLPerspectiveAutoCalcConfig;

Config configOf(const BWDictionary& options) {
  constexpr std::pair<const char*, double Config::*> kNumbers[] = {
      {kVLAutoPerspectiveFocalLength, &Config::focalLength},
      {kVLAutoPerspectiveLineSearchRangeV, &Config::lineSearchRangeV},
      {kVLAutoPerspectiveLineSearchRangeH, &Config::lineSearchRangeH},
      {kVLAutoPerspectivePitchLimit, &Config::pitchLimit},
      {kVLAutoPerspectiveYawLimit, &Config::yawLimit},
      {kVLAutoPerspectiveRollLimit, &Config::rollLimit},
      {kVLAutoPerspectiveMinimumPitchCorrectionArea, &Config::minimumPitchCorrectionAreaCoverage},
      {kVLAutoPerspectiveMinimumYawCorrectionArea, &Config::minimumYawCorrectionAreaCoverage}};
  Config config;
  for (const auto& [key, field] : kNumbers)
    if (const Ref<BWObject> value = options[key]) config.*field = value->doubleValue();
  return config;
}

// The user's choice, which may change while the process runs.
EstimatorMaker* VLPerspectiveAutoCalcDefaultImpl() {
  const Ref<BWObject> stored = (*bwUserDefaults(VL::kIdentifier))[bwFormat("%s.PerspectiveACVersion", VL::kIdentifier)];
  return stored->integerValue() == 1 ? makeEstimatorV1 : makeEstimatorV2;
}

EstimatorMaker* makerFor(const BWDictionary& options) {
  const std::string version = as<BWString>(options[kVLAutoPerspectiveVersion])->str();
  if (version == kVLAutoPerspectiveVersion1) return makeEstimatorV1;
  if (version == kVLAutoPerspectiveVersion2) return makeEstimatorV2;
  return VLPerspectiveAutoCalcDefaultImpl();
}

Ref<BWDictionary> resultFor(const Ref<VLImage>& image, const BWDictionary& options, bool withDebugImage) {
  Config config = configOf(options);
  config.generateDebugImage = withDebugImage;
  if (!image || !(config.focalLength > 0) || std::isinf(config.focalLength)) return nullptr;

  const auto estimator = makerFor(options)(as<VLContext>(options[kVLAutoPerspectiveContext]), image, config);
  const Estimate estimate = estimator->compute();
  const Ref<BWDictionary> result{{"filter", correctionFilter(image, estimate, config.focalLength)},
                                 {"confidence", estimate.confidence},
                                 {"debugImage", estimator->debugImage()},
                                 {"pitchFailureReason", estimate.pitchFailureReason},
                                 {"yawFailureReason", estimate.yawFailureReason}};
  estimator->addDiagnostics(*result);
  return result;
}

}  // namespace

// Portraits and landscapes have some lines, too, which tell little of the camera: their filter turns nothing. The
// confidence of version 1 is only the area between its guides, and decides nothing.
Ref<VLFilter> VLImage::autoPerspectiveFilterWithOptions(const Ref<BWDictionary>& options) const {
  constexpr double kLeastConfidence = 0.5;
  const Ref<BWDictionary> result = resultFor(self(), *options, false);
  const auto filter = as<VLFilter>((*result)["filter"]);
  if (makerFor(*options) == makeEstimatorV2 && (*result)["confidence"]->doubleValue() < kLeastConfidence)
    for (const char* angle : {"inputPitch", "inputYaw", "inputRoll"}) filter->setValue(0.0, angle);
  return filter;
}

Ref<BWDictionary> VLImage::autoPerspectiveResultWithOptions(const Ref<BWDictionary>& options) const {
  return resultFor(self(), *options, (*options)[kVLAutoPerspectiveGenerateDebugImage]->boolValue());
}
