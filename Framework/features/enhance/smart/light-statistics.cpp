// Measures the light map of an image: how bright each cell of a grid over it is.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <optional>

#include "enhance/smart/pixel-counts.h"
#include "enhance/smart/tone-statistics.h"
#include "filters/color/enhance/light-map.h"

using namespace VL::Enhance;

namespace {

constexpr int kSide = 31;  // cells on each side of the grid
using AreaLightStats = SmartToneStats;

struct Stretch {
  size_t begin = 0, end = 0;
  size_t size() const { return end - begin; }
};

// Cells have one size, and may leave out the last few pixels. In a small image, some cells would get no pixels, and
// count as deep shadows. There the cells differ in size, and overlap if they must.
std::array<Stretch, kSide> cellsAlong(size_t length) {
  const auto size = size_t(std::lround(float(length) / kSide));
  const bool alike = size && (kSide - 1) * size < length;
  const auto edge = [&](size_t i) {
    return alike ? std::min(i * size, length) : (2 * i * length + kSide) / (2 * kSide);
  };
  std::array<Stretch, kSide> cells;
  for (size_t i = 0; length && i < kSide; ++i) {
    const size_t begin = std::min(edge(i), length - 1);
    cells[i] = {begin, std::max(edge(i + 1), begin + 1)};
  }
  return cells;
}

// Measures the cells, row by row from the top. Transparent cells get no value.
std::vector<std::optional<AreaLightStats>> measureCells(const Ref<VLContext>& context, const Ref<VLImage>& image,
                                                        const LXRect& bounds) {
  const auto width = size_t(bounds.width);
  const auto columns = cellsAlong(width);
  std::vector<std::optional<AreaLightStats>> cells;
  for (const Stretch& rows : cellsAlong(size_t(bounds.height))) {
    std::vector<Counts<256>> counts(kSide);
    const LXRect strip{bounds.x, bounds.y + bounds.height - double(rows.end), bounds.width, double(rows.size())};
    forEachBand(context, image, strip, [&](std::span<const BytePixel> band) {
      onAllCores(kSide, [&](size_t i) {
        for (size_t row = 0; row < band.size(); row += width)
          for (const BytePixel premultiplied : band.subspan(row + columns[i].begin, columns[i].size()))
            if (const BytePixel p = straight(premultiplied); p.a)
              ++counts[i][std::min(256u * unsigned(p.r + p.g + p.b) / (3 * 255), 255u)];
      });
    });
    for (const Counts<256>& cell : counts) {
      const uint64_t visible = std::reduce(cell.begin(), cell.end());
      cells.push_back(visible ? std::optional(smart_tone_stats_from_histogram(cell, visible)) : std::nullopt);
    }
  }
  return cells;
}

// Encodes a pixel of the map for the kernels. The first byte stands for a number from -1.2 to 2.2: how much a place is
// darkened, or lightened if the number is below 0.
std::array<uint8_t, 2> encoded(double median, double p98) {
  const auto darkening = float(2.44125724748246 * median - 1.06194690265487);
  return {uint8_t(std::lround(255 * 0.29412f * (darkening + 1.2f))), uint8_t(std::lround(255 * float(p98)))};
}

void addProxy(BWDictionary& statistics, const Ref<VLContext>& context, const Ref<VLImage>& scaledMap) {
  const LXRect bounds = countedBounds(scaledMap->extent());
  if (bounds.width < kSide || bounds.height < kSide) return;
  const auto width = uint64_t(bounds.width), height = uint64_t(bounds.height);
  const size_t row = 2 * width, padded = (row + 3) / 4 * 4;  // rows of a render are multiples of 4 bytes
  uint8_t* bytes;
  const auto proxy = BWData::withLength(padded * height, &bytes);
  if (!proxy) return;
  renderToMeasure(context, scaledMap, bytes, padded, bounds, kVLFormatRG8, nullptr);
  for (size_t y = 1; padded != row && y < height; ++y) std::memmove(bytes + y * row, bytes + y * padded, row);
  statistics.set("proxyLightMap", proxy->subdata(0, row * height));
  statistics.set("proxyLightMapWidth", width);
  statistics.set("proxyLightMapHeight", height);
}

}  // namespace

Ref<BWDictionary> VLImage::localLightStatisticsWithProxy(bool withProxy) const try {
  const auto context = VLContext::_cachedContext("VLLocalLight-stats", nullptr);
  auto cells = measureCells(context, self(), countedBounds(extent()));
  if (std::ranges::none_of(cells, &std::optional<AreaLightStats>::has_value))
    std::ranges::fill(cells, smart_tone_stats_from_histogram(Counts<256>{}, 0));

  AreaLightStats mean;
  double most = 0;
  const auto visible = double(std::ranges::count_if(cells, &std::optional<AreaLightStats>::has_value));
  for (const auto& cell : cells) {
    if (!cell) continue;
    for (const auto field : {&AreaLightStats::p50, &AreaLightStats::p98, &AreaLightStats::autoValue})
      mean.*field += (*cell).*field / visible;
    most = std::max(most, cell->autoValue);
  }
  std::vector<std::array<uint8_t, 2>> pixels;
  for (const auto& cell : cells) pixels.push_back(encoded(cell.value_or(mean).p50, cell.value_or(mean).p98));
  // A few dark cells must not decide for a bright image.
  const double suited = most - mean.autoValue > 0.5 ? 0.45 * most : most;

  const auto map = BWData::withBytes(pixels.data(), 2 * pixels.size());
  const auto statistics = BWDictionary::of({{"lightMap", map},
                                            {"lightMapWidth", kSide},
                                            {"lightMapHeight", kSide},
                                            {"lightMapAvg", BWData::withBytes(encoded(mean.p50, mean.p98).data(), 2)},
                                            {"localAutoValue", suited}});
  if (withProxy && suited > 0)
    addProxy(*statistics, context, _scaledLightMapImage(_lightMapImageFromData(map, kSide, kSide), self()));
  return statistics;
} catch (const FailedMeasurement& failed) {
  return failed.log(*this);
}
