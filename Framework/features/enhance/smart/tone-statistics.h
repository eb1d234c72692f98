// How the brightness of a picture, or of a part of it, is spread.
#pragma once
#include <cstdint>
#include <span>

#include "Basework/Dictionary.h"

namespace VL::Enhance {

struct SmartToneStats {
  double tonalRange = 0, highKey = 0;  // geometric means of the brightness, and of one less the brightness
  double p02 = 0, p10 = 0, p25 = 0, p50 = 0, p98 = 0;
  double autoValue = 0;  // of the slider
  double blackPoint = 0, whitePoint = 0;
  double localLightAutoValue = 0;  // the client's; no histogram tells it
};

// Bin i stands for the brightness i / 255, so those from 256 on are brighter than white.
SmartToneStats smart_tone_stats_from_histogram(std::span<const uint64_t> counts, uint64_t pixels);
// From what smartToneStatistics() answered. Missing entries are 0.
SmartToneStats assemble_smart_tone_stats(const Ref<BWDictionary>&, double localLightAutoValue);

}  // namespace VL::Enhance
