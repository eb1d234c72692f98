/*
 * Assigns each usable pixel of a region to the nearest colour of a palette and sums the colours or
 * the places of the pixels for each of these clusters. The public functions start a shared
 * processor, whose add() receives bands of rows together with the palette. It walks through them
 * in runs of 64 pixels: measure() finds the distances to the palette, then addTo() adds the values
 * of the run to the clusters. Between the two calls the values may be replaced, which is how
 * places are summed.
 */
#include "filters/reduction/clusters.h"

#include <limits>

#include "filters/reduction/sums-processor.h"

namespace {

// Four pixels side by side.
using Lanes = float __attribute__((vector_size(16)));
constexpr size_t kLanes = 4;
using Channels = std::array<Lanes, 4>;

// Turns four pixels into one vector for each channel, so that the arithmetic handles four pixels
// at once. Reads p[0] to p[3].
Channels channelsOf(const vec4* p) {
  return {Lanes{p[0].x, p[1].x, p[2].x, p[3].x}, Lanes{p[0].y, p[1].y, p[2].y, p[3].y},
          Lanes{p[0].z, p[1].z, p[2].z, p[3].z}, Lanes{p[0].w, p[1].w, p[2].w, p[3].w}};
}

// A run of pixels. They are few enough for precise sums in floats, and for their distances from all colours to stay in
// the CPU's cache.
class Run {
 public:
  static constexpr size_t kGroups = 16, kPixels = kGroups * kLanes;
  explicit Run(const std::vector<vec4>& palette) : palette_(palette), distances_(palette.size()) {}

  std::array<Channels, kGroups> values;  // the values to sum: the colours of the pixels, unless they are replaced

  // Needs x < tile.width(), or the count would wrap around. In a tile of 100 pixels the second run
  // reads 36 and fills the other 28 with NaN.
  void measure(const PixelsInMemory& tile, size_t x, size_t y) {
    // Pixels with NaN, infinite values or no alpha belong to no cluster.
    constexpr float kNone = std::numeric_limits<float>::quiet_NaN(), kFarthest = std::numeric_limits<float>::max();
    std::array<vec4, kPixels> pixels;
    const size_t count = std::min(kPixels, tile.width() - x);
    tile.read(x, y, count, pixels.data());
    std::fill(pixels.begin() + count, pixels.end(), vec4{kNone, kNone, kNone, kNone});
    std::array<std::array<Lanes, 3>, kGroups> colors;
    for (size_t g = 0; g < kGroups; ++g) {
      values[g] = channelsOf(&pixels[g * kLanes]);
      // Colours are compared without their alpha, while `values` keeps them multiplied by it. An
      // alpha of 0 or less becomes NaN, which makes the distances NaN.
      const Lanes alpha = values[g][3] > 0 ? values[g][3] : Lanes{} + kNone;
      for (size_t c = 0; c < 3; ++c) colors[g][c] = values[g][c] / alpha;
    }

    // Comparisons with NaN are false and infinity is not below this value, so for such pixels it
    // remains, and no distance equals it in addTo().
    least_.fill(Lanes{} + kFarthest);
    for (size_t k = 0; k < palette_.size(); ++k) {
      const vec4 color = palette_[k];
      Distances& distances = distances_[k];
      for (size_t g = 0; g < kGroups; ++g) {
        const Lanes red = colors[g][0] - color.x, green = colors[g][1] - color.y, blue = colors[g][2] - color.z;
        const Lanes d = distances[g] = red * red + green * green + blue * blue;
        least_[g] = d < least_[g] ? d : least_[g];
      }
    }
  }

  // Needs measure() first, and no more sums than colours in the palette. A pixel belongs to the
  // colours whose distance equals its least one, so with a tie it is added to several.
  void addTo(std::vector<std::array<double, 4>>& sums) const {
    for (size_t k = 0; k < sums.size(); ++k) {
      const Distances& distances = distances_[k];
      // Neighbouring pixels are similar, so for most colours a run has nothing to add.
      auto any = distances[0] == least_[0];
      for (size_t g = 1; g < kGroups; ++g) any |= distances[g] == least_[g];
      if (!(any[0] | any[1] | any[2] | any[3])) continue;

      // Adds up to 64 values in floats before they go into the doubles. Pixels of other clusters
      // contribute zero, which also keeps NaN out of the sums.
      Channels sum{};
      for (size_t g = 0; g < kGroups; ++g)
        for (size_t c = 0; c < 4; ++c) sum[c] += distances[g] == least_[g] ? values[g][c] : Lanes{};
      for (size_t c = 0; c < 4; ++c) sums[k][c] += (sum[c][0] + sum[c][1]) + (sum[c][2] + sum[c][3]);
    }
  }

 private:
  using Distances = std::array<Lanes, kGroups>;
  // Only a reference, so the palette has to outlive the run.
  const std::vector<vec4>& palette_;
  std::vector<Distances> distances_;  // distances from each colour of the palette
  Distances least_;
};

class VLClusterColorsProcessor final : public SumsProcessor {
  VL_PROCESSOR(VLClusterColorsProcessor)

 private:
  void add(const Band& band, Sums& sums) const override {
    Run run(band.row);
    for (size_t y = band.first; y < band.end; ++y)
      for (size_t x = 0; x < band.tile.width(); x += Run::kPixels) {
        run.measure(band.tile, x, y);
        run.addTo(sums);
      }
  }
};

// Replaces the colours by (x, y, 1, 1) after the distances are known. The third and the fourth sum
// therefore count the pixels, and the first divided by the third is the mean x as a fraction of
// the width.
class VLClusterPlacesProcessor final : public SumsProcessor {
  VL_PROCESSOR(VLClusterPlacesProcessor)

 private:
  void add(const Band& band, Sums& sums) const override {
    Run run(band.row);
    const Lanes ones = Lanes{} + 1, middles{0.5, 1.5, 2.5, 3.5};
    for (size_t y = band.first; y < band.end; ++y)
      for (size_t x = 0; x < band.tile.width(); x += Run::kPixels) {
        run.measure(band.tile, x, y);
        // With an origin of 10 and x = 64, group 1 starts at 78, and its pixels have their middles
        // at 78.5 to 81.5.
        const auto left = static_cast<float>(band.origin.x + static_cast<double>(x));
        const auto up = static_cast<float>(band.origin.y + static_cast<double>(y) + 0.5);
        for (size_t g = 0; g < Run::kGroups; ++g)
          run.values[g] = {middles + (left + static_cast<float>(g * kLanes)), ones * up, ones, ones};
        run.addTo(sums);
      }
    // Divides everything that `sums` holds, so it must not contain results of an earlier band.
    for (auto& sum : sums) sum[0] /= band.size.width, sum[1] /= band.size.height;
  }
};

}  // namespace

Ref<VLImage> colorSumsOfClusters(const Ref<VLImage>& image, const LXRect& region, const Ref<VLImage>& palette,
                                 size_t count, double factor) {
  return VLClusterColorsProcessor::shared().sumsOver(region, {image, palette}, count, factor);
}
Ref<VLImage> placeSumsOfClusters(const Ref<VLImage>& image, const LXRect& region, const Ref<VLImage>& palette,
                                 size_t count, double factor) {
  return VLClusterPlacesProcessor::shared().sumsOver(region, {image, palette}, count, factor);
}
