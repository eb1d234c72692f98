// The histograms from which a photo's enhancement is worked out.
#include <algorithm>
#include <cstdio>
#include <numeric>

#include "Velorin/VLEnhancementCalculator.h"
#include "enhance/smart/pixel-counts.h"

namespace {

using Counts = std::array<int64_t, 256>;
using Histogram = VLEnhancementCalculation::Histogram;
constexpr size_t kPixel = VLImageRowReader::bytesPerPixel();

// Makes the counts add up to 1. Without a counted pixel there is no histogram, which also avoids a
// division by zero.
Histogram normalized(const Counts& counts) {
  const int64_t total = std::accumulate(counts.begin(), counts.end(), int64_t{0});
  if (!total) return std::nullopt;
  VLEnhancementHistogram histogram;
  std::ranges::transform(counts, histogram.values.begin(), [&](int64_t n) { return double(n) / double(total); });
  return histogram;
}

struct Color {
  size_t r, g, b;

  // The weights add up to 10 and the 5 rounds to the nearest level. White gives 2555 / 10 = 255,
  // so the result fits the 256 counters.
  size_t luminance() const { return (2 * r + 7 * g + b + 5) / 10; }
  // Counts blues as more vivid than they are, so that the vibrance worked out from this doesn't oversaturate skies. But
  // mist with a touch of blue counts as nearly grey.
  size_t saturation() const {
    const auto [least, most] = std::minmax({r, g, b});
    const size_t chroma = most - least;
    // Blue of 100, 150, 200 has a chroma of 100 and gets 55 * 200 / 200 = 55 more; mist of 190,
    // 195, 200 goes from 10 to 21. The addition is at most 255 - b and chroma is at most b, so the
    // sum stays within 255. If chroma isn't zero, b isn't either, so the division is valid.
    return most != b || !chroma ? chroma : chroma + std::min(b, 255 - b) * std::min(4 * chroma, b) / b;
  }
};

}  // namespace

// The data must hold a value for each level, as no length is passed. The values are copied without
// being normalized.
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
  // Also refuses negative offsets, which become huge as size_t. The histograms then stay as they
  // were.
  if (std::max({size_t(red), size_t(green), size_t(blue)}) >= kPixel) return;
  const auto colorOf = [&, alpha = rows.alpha()](const uint8_t* pixel) {
    const auto p = VL::Enhance::straight({pixel[red], pixel[green], pixel[blue], pixel[alpha]});
    return Color{p.r, p.g, p.b};
  };
  const auto isClear = [alpha = rows.alpha()](const uint8_t* pixel) { return pixel[alpha] == 0; };

  Counts channels{}, luminance{}, saturation{}, crossed{};
  for (uint32_t y = 0; y < rows.height(); y++) {
    const uint8_t* pixel = rows.rowAtIndex(y);
    // Stops one pixel early, because each pixel is compared with its right neighbour. The last
    // column is read as a neighbour but not counted itself.
    for (uint64_t x = 0; x + 1 < rows.width(); x++, pixel += kPixel) {
      if (isClear(pixel)) continue;
      const Color color = colorOf(pixel);
      for (const size_t level : {color.r, color.g, color.b}) channels[level]++;
      luminance[color.luminance()]++;
      saturation[color.saturation()]++;
      // A clear neighbour is replaced by the pixel itself, so the edge of a transparent area
      // doesn't count as a border.
      const Color next = isClear(pixel + kPixel) ? color : colorOf(pixel + kPixel);
      // Only the ends of the levels between two neighbours are marked; the running sum below fills them in.
      const auto [low, high] = std::minmax({color.luminance(), next.luminance()});
      if (low == high) continue;
      // Neighbours of 10 and 14 add 1 at 11 and take it away at 14, so the running sum counts
      // levels 11, 12 and 13. For 10 and 11 both marks fall on 11 and cancel out.
      crossed[low + 1]++;
      crossed[high]--;
    }
  }
  // Has to run before normalized, which would otherwise add up the marks instead of the counts.
  std::partial_sum(crossed.begin(), crossed.end(), crossed.begin());

  setRGBSumHistogram(normalized(channels));
  setLuminanceHistogram(normalized(luminance));
  // In an image without such steps between neighbours nothing is counted, and a default histogram
  // is set here, where the others would get none.
  setBorderHistogram(normalized(crossed).value_or(VLEnhancementHistogram{}));
  setSaturationHistogram(normalized(saturation));
}

// Unlike setupHistogramsUsing, this counts the stored bytes of all pixels, including clear ones
// and the last column.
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
  // A bucket ends where the next one starts, so each level lands in exactly one even if 256 can't
  // be divided evenly: 3 buckets start at 0, 85 and 170 and hold 85, 85 and 86 levels. With more
  // than 256 buckets, some stay at 0.
  const auto startOf = [&](size_t bucket) { return histogram.values.data() + bucket * 256 / buckets; };
  for (size_t bucket = 0; bucket < buckets; bucket++)
    sums[bucket] = std::accumulate(startOf(bucket), startOf(bucket + 1), 0.0);
  return sums;
}

void VLEnhancementCalculation::printHistogram(const VLEnhancementHistogram& histogram, unsigned buckets) {
  for (const double sum : downSampleHistogram(histogram, buckets)) std::printf("%.5f\t", sum);
}
