// Statistics of the brightness in an image, or in a part of it.
#pragma once
#include <cstdint>
#include <span>

#include "Basework/Dictionary.h"

namespace VL::Enhance {

struct SmartToneStats {
  double tonalRange = 0, highKey = 0;  // geometric means of the brightness, and of 1 - brightness
  double p02 = 0, p10 = 0, p25 = 0, p50 = 0, p98 = 0;
  double autoValue = 0;  // the best position of the slider
  double blackPoint = 0, whitePoint = 0;
  double localLightAutoValue = 0;  // given by the application; a histogram can't tell it
};

// Bin i stands for the brightness i / 255, so those from 256 on are brighter than white.
SmartToneStats smart_tone_stats_from_histogram(std::span<const uint64_t> counts, uint64_t pixels);
// Reads the entries that smartToneStatistics() has returned. Missing ones are 0.
SmartToneStats assemble_smart_tone_stats(const Ref<BWDictionary>&, double localLightAutoValue);

}  // namespace VL::Enhance
