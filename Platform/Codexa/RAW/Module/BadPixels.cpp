#include "BadPixels.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr size_t kFarthestPeriods = 8;

// Of the picture with the sensor's covered pixels.
struct Mosaic {
  uint16_t* values;
  size_t width, height, pitch, period;
  std::vector<bool> bad;

  std::optional<int> good(size_t x, size_t y) const {
    if (x >= width || y >= height || bad[y * width + x]) return {};
    return values[y * pitch + x];
  }
  // Between the good ones on both sides, or the only one there is.
  struct Guess {
    int value, difference;
  };
  std::optional<Guess> between(std::optional<int> a, std::optional<int> b) const {
    if (a && b) return Guess{(*a + *b + 1) / 2, std::abs(*a - *b)};
    if (a || b) return Guess{a ? *a : *b, 65536};
    return {};
  }
  void fill(size_t x, size_t y) {
    for (size_t away = period; away <= kFarthestPeriods * period; away += period) {
      const auto across = between(good(x - away, y), good(x + away, y));
      const auto down = between(good(x, y - away), good(x, y + away));
      if (!across && !down) continue;
      const bool isAcross = across && (!down || across->difference <= down->difference);
      values[y * pitch + x] = static_cast<uint16_t>(isAcross ? across->value : down->value);
      return;
    }
  }
};

}  // namespace

void fillBadPixels(libraw_rawdata_t& data, const codexa::BadPixels& told) {
  if (!data.raw_image || (told.areas.empty() && !told.value)) return;
  constexpr unsigned kXTrans = 9, kFewestFilters = 1000;
  const unsigned filters = data.iparams.filters;
  const size_t period = filters == kXTrans ? 6 : filters > kFewestFilters ? 2 : 1;
  Mosaic mosaic{data.raw_image, data.sizes.raw_width, data.sizes.raw_height, data.sizes.raw_pitch / 2, period, {}};
  mosaic.bad.resize(mosaic.width * mosaic.height);

  size_t left = mosaic.bad.size();  // damaged files could tell of all of it again and again
  for (const auto& area : told.areas) {
    if (area.left >= mosaic.width || area.top >= mosaic.height) continue;
    const size_t width = std::min(area.width, mosaic.width - area.left);
    const size_t height = std::min(area.height, mosaic.height - area.top);
    if (width * height > left) break;
    left -= width * height;
    for (size_t y = area.top; y < area.top + height; y++)
      std::fill_n(mosaic.bad.begin() + static_cast<ptrdiff_t>(y * mosaic.width + area.left), width, true);
  }
  if (told.value)
    for (size_t y = 0; y < mosaic.height; y++)
      for (size_t x = 0; x < mosaic.width; x++)
        if (mosaic.values[y * mosaic.pitch + x] == *told.value) mosaic.bad[y * mosaic.width + x] = true;

  for (size_t i = 0; i < mosaic.bad.size(); i++)
    if (mosaic.bad[i]) mosaic.fill(i % mosaic.width, i / mosaic.width);
}
