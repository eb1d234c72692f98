#include "Black.h"

#include <algorithm>
#include <numeric>

namespace {

// For each of so many columns or rows. Those of which nothing is told are as the mean.
std::vector<float> withoutMean(std::vector<float> levels, size_t count) {
  const float mean = std::reduce(levels.begin(), levels.end()) / static_cast<float>(std::max<size_t>(levels.size(), 1));
  levels.resize(count, mean);
  for (float& level : levels) level -= mean;
  return levels;
}

}  // namespace

void evenBlack(libraw_rawdata_t& data, const codexa::UnevenBlack& uneven) {
  if (uneven.columns.empty() && uneven.rows.empty()) return;
  const auto& sizes = data.sizes;
  const size_t samples = data.raw_image ? 1 : data.color3_image ? 3 : 4;
  auto* const values = data.raw_image      ? data.raw_image
                       : data.color3_image ? data.color3_image[0]
                       : data.color4_image ? data.color4_image[0]
                                           : nullptr;
  if (!values || sizes.left_margin + sizes.width > sizes.raw_width ||
      sizes.top_margin + sizes.height > sizes.raw_height)
    return;

  const auto columns = withoutMean(uneven.columns, sizes.width), rows = withoutMean(uneven.rows, sizes.height);
  const auto white = static_cast<float>(data.color.maximum);
  const float range = std::max(white - static_cast<float>(data.color.black + data.color.cblack[0]), 1.0f);
  for (size_t y = 0; y < rows.size(); y++) {
    auto* row = values + (y + sizes.top_margin) * (sizes.raw_pitch / 2) + sizes.left_margin * samples;
    for (size_t x = 0; x < columns.size(); x++) {
      const float gain = range / std::max(range - columns[x] - rows[y], 1.0f);  // white stays where it is
      for (size_t i = 0; i < samples; i++, row++)
        *row = static_cast<uint16_t>(std::clamp(white - (white - *row) * gain + 0.5f, 0.0f, 65535.0f));
    }
  }
}
