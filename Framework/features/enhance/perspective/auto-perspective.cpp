// Chooses an estimator by the application's options, and makes a filter of the angles that it finds.
#include "Basework/Process/UserDefaults.h"
#include "Velorin/VLFilter.h"
#include "enhance/perspective/estimator.h"

using namespace VL::Perspective;

namespace {

using Config = VLPerspectiveAutoCalcConfig;

// Options that are absent keep the defaults of Config, so an empty dictionary gives a focal length
// of 28 and limits of 30 degrees. The numbers are taken as they are; estimatorFor checks the focal
// length afterwards.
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

// Returns the estimator of the version in the user's defaults, which may change while the process runs.
EstimatorMaker* VLPerspectiveAutoCalcDefaultImpl() {
  // Read anew on each call, so a changed default takes effect with the next estimator.
  const Ref<BWObject> stored = (*bwUserDefaults(VL::kIdentifier))[bwFormat("%s.PerspectiveACVersion", VL::kIdentifier)];
  // A stored 1 selects the first estimator, and any other number the second.
  return stored->integerValue() == 1 ? makeEstimatorV1 : makeEstimatorV2;
}

// A version named in the options wins over the user's default, which decides for any other string.
EstimatorMaker* makerFor(const BWDictionary& options) {
  const std::string version = as<BWString>(options[kVLAutoPerspectiveVersion])->str();
  if (version == kVLAutoPerspectiveVersion1) return makeEstimatorV1;
  if (version == kVLAutoPerspectiveVersion2) return makeEstimatorV2;
  return VLPerspectiveAutoCalcDefaultImpl();
}

// Nil without an image, and for a focal length that no camera has.
std::unique_ptr<VLPerspectiveAutoCalc> estimatorFor(const Ref<VLImage>& image, const BWDictionary& options,
                                                    const Config& config) {
  // The comparison fails for NaN as well as for zero and negative numbers, and isfinite rules out
  // infinity.
  const bool hasLens = config.focalLength > 0 && std::isfinite(config.focalLength);
  return image && hasLens ? makerFor(options)(as<VLContext>(options[kVLAutoPerspectiveContext]), image, config)
                          : nullptr;
}

}  // namespace

Ref<VLFilter> VLImage::autoPerspectiveFilterWithOptions(const Ref<BWDictionary>& options) const {
  const Config config = configOf(*options);
  const auto estimator = estimatorFor(self(), *options, config);
  if (!estimator) return nullptr;
  const Estimate estimate = estimator->compute();
  // An unconvincing estimate is replaced by a default one, whose angles are zero. The caller then
  // still gets a filter, but one that does not rotate.
  return correctionFilter(self(), estimate.isConvincing ? estimate : Estimate{}, config.focalLength);
}

Ref<BWDictionary> VLImage::autoPerspectiveResultWithOptions(const Ref<BWDictionary>& options) const {
  Config config = configOf(*options);
  // Set before the estimator is made, because that keeps a constant copy of the configuration.
  config.generateDebugImage = (*options)[kVLAutoPerspectiveGenerateDebugImage]->boolValue();
  const auto estimator = estimatorFor(self(), *options, config);
  if (!estimator) return nullptr;
  const Estimate estimate = estimator->compute();
  // Unlike in autoPerspectiveFilterWithOptions, the angles found are used even if they are not
  // convincing; the confidence and the failure reasons let the caller decide.
  const Ref<BWDictionary> result{{"filter", correctionFilter(self(), estimate, config.focalLength)},
                                 {"confidence", estimate.confidence},
                                 {"debugImage", estimator->debugImage()},
                                 {"pitchFailureReason", estimate.pitchFailureReason},
                                 {"yawFailureReason", estimate.yawFailureReason}};
  // Must come after compute, which fills the members that the estimators report here.
  estimator->addDiagnostics(*result);
  return result;
}
