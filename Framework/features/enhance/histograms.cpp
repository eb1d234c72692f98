// The histograms from which a photo's enhancement is worked out.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numeric>

#include "Velorin/VLEnhancementCalculator.h"
#include "enhance/smart/pixel-counts.h"
#include "filters/geometry/warp-geometry.h"

namespace {

using Counts = std::array<int64_t, 256>;
using Histogram = VLEnhancementCalculation::Histogram;
constexpr size_t kPixel = VLImageRowReader::bytesPerPixel();

Histogram normalized(const Counts& counts) {
  const int64_t total = std::accumulate(counts.begin(), counts.end(), int64_t{0});
  if (!total) return std::nullopt;
  VLEnhancementHistogram histogram;
  std::ranges::transform(counts, histogram.values.begin(), [&](int64_t n) { return double(n) / double(total); });
  return histogram;
}

struct Color {
  size_t r, g, b;

  size_t luminance() const { return (2 * r + 7 * g + b + 5) / 10; }
  // Blues count as more vivid than they are, so that skies don't overflow; but mist with a touch of blue is nearly
  // grey.
  size_t saturation() const {
    const auto [least, most] = std::minmax({r, g, b});
    const size_t chroma = most - least;
    return most != b || !chroma ? chroma : chroma + std::min(b, 255 - b) * std::min(4 * chroma, b) / b;
  }
};

// How far the colours of a picture stray from the mean of their level of brightness.
class ToneSpread {
 public:
  void add(const Color& color, const Color& next) {
    const LXPoint chroma = chromaOf(color), step = chroma - chromaOf(next);
    Level& level = levels_[color.luminance()];
    level.count++;
    level.sum = level.sum + chroma;
    squares_ += dot(chroma, chroma);
    steps_ += dot(step, step);
  }
  // Whether they follow from the brightness.
  bool isToned() const {
    double count = 0;
    for (const Level& level : levels_) count += level.count;
    // Compression leaves a few levels of noise, and the more the stronger the colour.
    constexpr double kNoise = 3, kNoiseOfColor = 0.12;
    return strayed() < count * kNoise * kNoise + squares_ * kNoiseOfColor * kNoiseOfColor;
  }
  // 1 for a wall, 0 where colours differ. Noise, which changes from pixel to pixel, doesn't count.
  double evenness() const {
    constexpr double kEven = 0.1, kVaried = 0.3;
    if (squares_ == 0) return 0;
    const double part = std::sqrt(std::max(strayed() - steps_ / 2, 0.0) / squares_);
    return std::clamp((kVaried - part) / (kVaried - kEven), 0.0, 1.0);
  }

 private:
  static LXPoint chromaOf(const Color& c) { return {double(c.r) - double(c.g), double(c.b) - double(c.g)}; }
  struct Level {
    double count = 0;
    LXPoint sum;
  };

  double strayed() const {
    double ofMeans = 0;
    for (const Level& level : levels_)
      if (level.count) ofMeans += dot(level.sum, level.sum) / level.count;
    return squares_ - ofMeans;
  }

  std::array<Level, 256> levels_{};
  double squares_ = 0, steps_ = 0;
};

}  // namespace

VLEnhancementHistogram VLEnhancementHistogram::histogramFromData(const double* data) {
  VLEnhancementHistogram histogram;
  std::copy_n(data, histogram.values.size(), histogram.values.begin());
  return histogram;
}

VLEnhancementHistogram VLEnhancementHistogram::histogramFromFloatData(const float* data) {
  VLEnhancementHistogram histogram;
  std::copy_n(data, histogram.values.size(), histogram.values.begin());
  return histogram;
}

void VLEnhancementCalculator::setupHistogramsUsing(const VLImageRowReader& rows, int red, int green, int blue) {
  if (std::max({size_t(red), size_t(green), size_t(blue)}) >= kPixel) return;
  const auto colorOf = [&, alpha = rows.alpha()](const uint8_t* pixel) {
    const auto p = VL::Enhance::straight({pixel[red], pixel[green], pixel[blue], pixel[alpha]});
    return Color{p.r, p.g, p.b};
  };
  const auto isClear = [alpha = rows.alpha()](const uint8_t* pixel) { return pixel[alpha] == 0; };

  Counts channels{}, luminance{}, saturation{}, crossed{};
  ToneSpread tones;
  for (uint32_t y = 0; y < rows.height(); y++) {
    const uint8_t* pixel = rows.rowAtIndex(y);
    for (uint64_t x = 0; x + 1 < rows.width(); x++, pixel += kPixel) {
      if (isClear(pixel)) continue;
      const Color color = colorOf(pixel);
      for (const size_t level : {color.r, color.g, color.b}) channels[level]++;
      luminance[color.luminance()]++;
      saturation[color.saturation()]++;
      const Color next = isClear(pixel + kPixel) ? color : colorOf(pixel + kPixel);
      tones.add(color, next);
      // Only the ends of the levels between two neighbours are marked; the running sum below fills them in.
      const auto [low, high] = std::minmax({color.luminance(), next.luminance()});
      if (low == high) continue;
      crossed[low + 1]++;
      crossed[high]--;
    }
  }
  std::partial_sum(crossed.begin(), crossed.end(), crossed.begin());

  setRGBSumHistogram(normalized(channels));
  setLuminanceHistogram(normalized(luminance));
  setBorderHistogram(normalized(crossed).value_or(VLEnhancementHistogram{}));
  setSaturationHistogram(normalized(saturation));
  setToned(tones.isToned());
  setEvenness(tones.evenness());
}

Histogram VLEnhancementCalculator::histogramFromRows(const VLImageRowReader& rows, unsigned componentOffset) {
  if (componentOffset >= kPixel) return std::nullopt;
  Counts counts{};
  for (uint32_t y = 0; y < rows.height(); y++)
    for (uint64_t x = 0; x < rows.width(); x++) counts[rows.rowAtIndex(y)[x * kPixel + componentOffset]]++;
  return normalized(counts);
}

std::vector<double> VLEnhancementCalculation::downSampleHistogram(const VLEnhancementHistogram& histogram,
                                                                  unsigned buckets) {
  std::vector<double> sums(buckets);
  const auto startOf = [&](size_t bucket) { return histogram.values.data() + bucket * 256 / buckets; };
  for (size_t bucket = 0; bucket < buckets; bucket++)
    sums[bucket] = std::accumulate(startOf(bucket), startOf(bucket + 1), 0.0);
  return sums;
}

void VLEnhancementCalculation::printHistogram(const VLEnhancementHistogram& histogram, unsigned buckets) {
  for (const double sum : downSampleHistogram(histogram, buckets)) std::printf("%.5f\t", sum);
}
