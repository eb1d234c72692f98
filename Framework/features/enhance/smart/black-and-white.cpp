// VLSmartBlackAndWhite needs no statistics. Applications that treat all sliders alike get results, and a hint in the
// log.
#include <mutex>

#include "Velorin/VLImage.h"
#include "core/log.h"

// Each caller passes its own flag, so each method logs its two lines once per process, even if
// several threads call it at the same time.
static void hint(std::once_flag& once, const char* needless) {
  std::call_once(once, [&] {
    vl_logger_api().log(BWLog::Info, "There is no need to call %{public}s.", needless);
    vl_logger_api().log(BWLog::Info, "Just use [VLFilter filterWithName:@\"VLSmartBlackAndWhite\"] instead.");
  });
}

Ref<BWDictionary> VLImage::smartBlackAndWhiteStatistics() const {
  static std::once_flag once;
  hint(once, "smartBlackAndWhiteStatistics");
  // Empty rather than null, so callers can hand it on like other statistics.
  return make<BWDictionary>();
}

// Ignores the statistics and passes the slider's value on unchanged as the hue; the other inputs
// are constants.
Ref<BWDictionary> VLImage::smartBlackAndWhiteAdjustmentsForValue(double value, const Ref<BWDictionary>&) const {
  static std::once_flag once;
  hint(once, "smartBlackAndWhiteAdjustmentsForValue:andStatistics:");
  return BWDictionary::of({{"inputStrength", 0.5},
                           {"inputNeutralGamma", 0.0},
                           {"inputTone", 0.0},
                           {"inputHue", value},
                           {"inputGrain", 0.0},
                           {"inputSeed", 0.0},
                           {"inputScaleFactor", 0.0}});
}
