#include "enhance/smart/tone-statistics.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/log.h"
#include "enhance/flash.h"
#include "enhance/smart/pixel-counts.h"
#include "filters/filter-kit.h"

namespace VL::Enhance {
namespace {

constexpr struct {
  const char* key;
  double SmartToneStats::* field;
} kEntries[] = {{"tonalRange", &SmartToneStats::tonalRange},
                {"highKey", &SmartToneStats::highKey},
                {"p02", &SmartToneStats::p02},
                {"p10", &SmartToneStats::p10},
                {"p25", &SmartToneStats::p25},
                {"p50", &SmartToneStats::p50},
                {"p98", &SmartToneStats::p98},
                {"autoValue", &SmartToneStats::autoValue},
                {"blackPoint", &SmartToneStats::blackPoint},
                {"whitePoint", &SmartToneStats::whitePoint}};

// The logarithm of each level plus one step, because that of black would be infinite.
const std::array<double, 256>& logarithms() {
  static const auto table = [] {
    std::array<double, 256> t;
    for (size_t i = 0; i < t.size(); ++i) t[i] = std::log(double(i + 1) / 255);
    return t;
  }();
  return table;
}

// The automatic position of the slider: above 0 for images that should be lighter.
double autoValue(const SmartToneStats& s) {
  const double middle = s.p25 + s.p50;
  double a = 0.6 - middle;
  a = s.highKey < 0.8 && s.whitePoint < 1 ? a + std::min(0.8 - s.highKey, 0.2) : 0.9 * a;
  if (middle > 0.6) a = middle - (s.p98 >= 1 ? 0.4 : 0.7);
  a = std::max(a, 0.1);
  const bool lacksBlack = (s.p02 > 0.015 && s.p98 > 0.95 && s.p50 > 0.14) || s.p02 > 0.055;
  return 0.68 * (lacksBlack ? -a : a);
}

// Puts the brightness into red, and half of it into green, whose bytes then reach up to twice white.
Counts<512> brightnessCounts(const Ref<VLImage>& image, const LXRect& bounds) {
  constexpr float kThird = 1.f / 3, kSixth = 1.f / 6;
  const auto brightness = image->imageByApplyingFilter(
      "VLColorMatrix",
      {{"inputRVector", vec(kThird, kThird, kThird, 0)}, {"inputGVector", vec(kSixth, kSixth, kSixth, 0)}});
  const auto context = VLContext::_cachedContext("VLSmartTone-histogram", {{kVLContextWorkingFormat, kVLFormatRGBAh}});
  return countPixels<512>(context, brightness, bounds, [](Counts<512>& counts, BytePixel premultiplied) {
    const BytePixel p = straight(premultiplied);
    counts[p.r] += p.a;
    // White itself is half of the maximum here, or a little more by rounding, and isn't counted.
    if (2 * premultiplied.g > premultiplied.a + 1) counts[2 * size_t(p.g)] += p.a;
  });
}

}  // namespace

SmartToneStats smart_tone_stats_from_histogram(std::span<const uint64_t> counts, uint64_t pixels) {
  const auto& logarithm = logarithms();
  double ofLevels = 0, ofRests = 0;
  for (size_t i = 0; i < counts.size(); ++i) {
    const size_t level = std::min<size_t>(i, 255);
    ofLevels += double(counts[i]) * logarithm[level];
    ofRests += double(counts[i]) * logarithm[255 - level];
  }
  const double weight = pixels ? 1 / double(pixels) : 0, darkest = percentile(counts, 0.001);
  SmartToneStats s{.tonalRange = std::exp(ofLevels * weight),
                   .highKey = std::exp(ofRests * weight),
                   .p02 = percentile(counts, 0.02),
                   .p10 = percentile(counts, 0.1),
                   .p25 = percentile(counts, 0.25),
                   .p50 = percentile(counts, 0.5),
                   .p98 = percentile(counts, 0.98),
                   .blackPoint = 0.85 * darkest * (1 - 0.65 * std::sqrt(darkest)),
                   .whitePoint = percentile(counts, 1)};
  s.autoValue = autoValue(s);
  return s;
}

SmartToneStats assemble_smart_tone_stats(const Ref<BWDictionary>& statistics, double localLightAutoValue) {
  SmartToneStats s{.localLightAutoValue = localLightAutoValue};
  for (const auto& [key, field] : kEntries) s.*field = (*statistics)[key]->doubleValue();
  return s;
}

}  // namespace VL::Enhance

Ref<BWDictionary> VLImage::smartToneStatistics() const try {
  using namespace VL::Enhance;
  const auto shot = properties();
  if (!shot)
    vl_logger_api().log(BWLog::Info,
                        "Warning smartToneStatistics will soon need [receiver properties] be non-nil so flash-fired "
                        "state can be determined.");
  const Counts<512> counts = brightnessCounts(self(), countedBounds(extent()));
  // The first 256 bins hold every pixel once: those brighter than white are in bin 255, and again in a later bin.
  const uint64_t all = std::reduce(counts.begin(), counts.begin() + 256);
  SmartToneStats s = smart_tone_stats_from_histogram(counts, all);
  if (flashFired(shot).value_or(false)) s.autoValue *= 0.6;  // what the flash didn't reach is meant to be dark

  const auto statistics = make<BWDictionary>();
  for (const auto& [key, field] : kEntries) statistics->set(key, s.*field);
  return statistics;
} catch (const VL::Enhance::FailedMeasurement& failed) {
  return failed.log(*this);
}
