#include "HotPixels.h"

#include <algorithm>

codexa::BadPixels hotPixels(const libraw_rawdata_t& data) {
  constexpr int kLeastShare = 100, kSpread = 3, kMostSpill = 16;
  constexpr unsigned kFewestFilters = 1000;
  codexa::BadPixels found;
  if (!data.raw_image || data.iparams.filters < kFewestFilters) return found;
  const ptrdiff_t row = data.sizes.raw_pitch / 2, down = 2 * row;
  const size_t most = size_t{data.sizes.raw_width} * data.sizes.raw_height / 16;  // warm sensors have one in a hundred
  const int least = static_cast<int>(data.color.maximum) / kLeastShare;
  for (size_t y = 3; y + 3 < data.sizes.raw_height; y++)
    for (size_t x = 3; x + 3 < data.sizes.raw_width; x++) {
      const uint16_t* v = data.raw_image + static_cast<ptrdiff_t>(y) * row + x;
      if (*v < v[-2] + least) continue;  // nearly all pixels end here
      const auto [low, high] = std::minmax({v[-2], v[2], v[-down], v[down]});
      const int rise = *v - high;
      if (rise < std::max(least, kSpread * (high - low))) continue;
      // Twice the sum by which the four adjacent pixels exceed the average of two near ones of their colour.
      const int spill = 2 * (v[-1] + v[1] + v[-row] + v[row]) -
                        (v[-1 - down] + v[-1 + down] + v[1 - down] + v[1 + down]) -
                        (v[-row - 2] + v[-row + 2] + v[row - 2] + v[row + 2]);
      if (spill >= 2 * rise / kMostSpill) continue;
      if (found.areas.size() > most) return {};  // a pattern, not the sensor
      found.areas.push_back({x, y, 1, 1});
    }
  return found;
}
