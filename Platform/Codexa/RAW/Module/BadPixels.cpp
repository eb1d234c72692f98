/*
 * Replaces unusable values in the unpacked data, separately for each colour if pixels have
 * several. Pixels are marked by listed areas, or by holding a value that means "bad"; then each
 * marked one is estimated from good pixels at the same place in the mosaic's period. Marks stay
 * set while filling, so an estimate never serves as the source of another, and the order doesn't
 * matter.
 */
#include "BadPixels.h"

#include <algorithm>
#include <cstdlib>

#include "Unpacked.h"

namespace {

constexpr size_t kFarthestPeriods = 8;

// The unpacked data with the sensor's covered pixels: a mosaic, or one of the colours that each pixel has.
struct Mosaic {
  uint16_t* values;
  size_t width, height, pitch, samples, period;
  std::vector<bool> bad;

  uint16_t& at(size_t x, size_t y) const { return values[y * pitch + x * samples]; }
  // Callers may subtract beyond the left or top edge: the unsigned result wraps to a huge number,
  // which fails the same test as the other edges.
  std::optional<int> good(size_t x, size_t y) const {
    if (x >= width || y >= height || bad[y * width + x]) return {};
    return at(x, y);
  }
  // The average of two neighbours, or the only good one of them.
  struct Guess {
    int value, difference;
  };
  std::optional<Guess> between(std::optional<int> a, std::optional<int> b) const {
    if (a && b) return Guess{(*a + *b + 1) / 2, std::abs(*a - *b)};
    // 65536 is more than two 16-bit values can differ by, so a complete pair in the other
    // direction wins over a lone neighbour.
    if (a || b) return Guess{a ? *a : *b, 65536};
    return {};
  }
  void fill(size_t x, size_t y) {
    // Whole periods lead to pixels of the same colour. If none within eight periods is good, the
    // value stays as it is.
    for (size_t away = period; away <= kFarthestPeriods * period; away += period) {
      const auto across = between(good(x - away, y), good(x + away, y));
      const auto down = between(good(x, y - away), good(x, y + away));
      if (!across && !down) continue;
      const bool isAcross = across && (!down || across->difference <= down->difference);
      at(x, y) = static_cast<uint16_t>(isAcross ? across->value : down->value);
      return;
    }
  }
};

}  // namespace

void fillBadPixels(libraw_rawdata_t& data, const codexa::BadPixels& told) {
  auto* const values = valuesOf(data);
  if (!values || (told.areas.empty() && !told.value)) return;
  constexpr unsigned kXTrans = 9, kFewestFilters = 1000;
  const unsigned filters = data.raw_image ? data.iparams.filters : 0;
  const size_t period = filters == kXTrans ? 6 : filters > kFewestFilters ? 2 : 1;
  const size_t width = data.sizes.raw_width, height = data.sizes.raw_height;

  std::vector<bool> areas(width * height);
  size_t left = areas.size();  // limits the work: damaged files may list the whole image many times
  for (const auto& area : told.areas) {
    if (area.left >= width || area.top >= height) continue;
    const size_t columns = std::min(area.width, width - area.left), rows = std::min(area.height, height - area.top);
    // Overlaps count each time. Once an area exceeds what is left, it and all later ones are
    // ignored.
    if (columns * rows > left) break;
    left -= columns * rows;
    for (size_t y = area.top; y < area.top + rows; y++)
      std::fill_n(areas.begin() + static_cast<ptrdiff_t>(y * width + area.left), columns, true);
  }
  for (size_t color = 0; color < colorsOf(data); color++) {
    Mosaic mosaic{values + color, width, height, data.sizes.raw_pitch / 2, samplesOf(data), period, areas};
    size_t count = areas.size() - left;
    for (size_t y = 0; told.value && y < height; y++)
      for (size_t x = 0; x < width; x++)
        if (mosaic.at(x, y) == *told.value) mosaic.bad[y * width + x] = true, count++;
    // Skips this colour altogether, listed areas included.
    if (count > areas.size() / 4) continue;  // an ordinary value, such as black at night
    for (size_t i = 0; i < areas.size(); i++)
      if (mosaic.bad[i]) mosaic.fill(i % width, i / width);
  }
}
