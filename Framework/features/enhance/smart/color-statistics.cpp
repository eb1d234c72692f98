// Measures how colourful an image is, by how far the histograms of its channels differ from that of their average.
// Works out the inputs of VLSmartColorFilter from that and the value of the one slider.
#include <cmath>
#include <numeric>

#include "enhance/smart/pixel-counts.h"

using namespace VL::Enhance;

namespace {

struct Colorfulness {
  Counts<256> all, green;
};

// Keeps four histograms of 256 bins in one array, so that one pass counts them all. Pixels are
// weighted by their alpha, and transparent ones add nothing.
Colorfulness smart_color_sat_histogram(const Ref<VLImage>& image) {
  constexpr size_t kRed = 0, kGreen = 256, kBlue = 512, kMean = 768, kBins = 1024;
  const LXRect bounds = countedBounds(image->extent());
  const auto context = VLContext::_cachedContext("VLSmartColor-histogram", {{kVLContextWorkingFormat, kVLFormatRGBAh}});
  const auto counts = countPixels<kBins>(context, image, bounds, [](Counts<kBins>& c, BytePixel premultiplied) {
    const BytePixel p = straight(premultiplied);
    c[kRed + p.r] += p.a;
    c[kGreen + p.g] += p.a;
    c[kBlue + p.b] += p.a;
    // Adding 1 rounds the mean to the nearest level: a sum of 32 gives 11, and 31 gives 10. A grey
    // pixel lands in the same bin in all four histograms and so causes no stray.
    c[kMean + size_t(p.r + p.g + p.b + 1) / 3] += p.a;
  });
  const uint64_t all = std::reduce(counts.begin(), counts.begin() + 256);
  Colorfulness strays;
  for (size_t i = 0; i < 256; ++i) {
    const auto stray = [&](size_t channel) {
      const auto [less, more] = std::minmax(counts[channel + i], counts[kMean + i]);
      return more - less;
    };
    // The three strays together can exceed the weight of the whole image, so the sum is capped
    // there.
    strays.all[i] = std::min(stray(kRed) + stray(kGreen) + stray(kBlue), all);
    strays.green[i] = stray(kGreen);
  }
  return strays;
}

// NaN would pass through the clamp, so it is replaced first.
double asInput(float amount) { return std::isnan(amount) ? 0 : std::clamp(amount, -1.f, 1.f); }

}  // namespace

Ref<BWDictionary> VLImage::smartColorStatistics() const try {
  const Colorfulness strays = smart_color_sat_histogram(self());
  const auto p75 = float(percentile(strays.all, 0.75)), p98 = float(percentile(strays.all, 0.98)),
             green98 = float(percentile(strays.green, 0.98));
  // With p98 = 0.995 and p75 = 0.4 this gives 0.1; with p98 = 0.95 it gives 0.05.
  float suited = p98 >= 0.99f && p75 < 0.9f ? std::fabs(0.5f - p75) : 1 - p98;
  if (green98 >= p98) suited *= 2;
  return BWDictionary::of({{"satPercentile75", p75},
                           {"satPercentile98", p98},
                           {"satPercentileG98", green98},
                           {"satAutoValue", std::min(suited, 0.2f)}});
} catch (const FailedMeasurement& failed) {
  return failed.log(*this);
}

Ref<BWDictionary> VLImage::smartColorAdjustmentsForValue(double value, const Ref<BWDictionary>& statistics) {
  const auto x = float(value);
  const float p75 = (*statistics)["satPercentile75"]->floatValue(),
              p98 = (*statistics)["satPercentile98"]->floatValue(),
              green98 = (*statistics)["satPercentileG98"]->floatValue();
  float vibrancy = 0, contrast = 0;
  if (p98 >= 0.01f) {
    // Negative values pass unchanged. Positive ones are divided by at least 1.5: at p75 = 0.8, a
    // slider at 0.6 gives 0.6 / 2.4 = 0.25.
    vibrancy = x < 0 ? x : x / (p75 > 0 ? 3 * std::max(p75, 0.5f) : 3);
    // Contrast rises from 0 at the threshold, without a jump: p98 = 0.9 and x = 0.3 give 0.375 *
    // 0.5 = 0.1875.
    if (2 * x > 1 - p98) contrast = 0.375f * (2 * x - (1 - p98));
    if (green98 > 0.75f && p98 > 0.9f && p75 > 0.5f && p75 < 0.65f) contrast = -contrast;
  }
  return BWDictionary::of(
      {{"inputVibrancy", asInput(vibrancy)}, {"inputContrast", asInput(contrast)}, {"inputCast", 0.0}});
}
