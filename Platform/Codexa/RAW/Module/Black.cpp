/*
 * Brings pixels and their black and white levels into a form where one pair of levels holds for
 * the whole image. `evenBlack` removes differences between columns, rows and places in a pattern,
 * then `spreadLight` stretches the values to a fixed range and overwrites the levels. So whatever
 * needs the file's own levels, such as `restoreWhite` and `evenBlack`, has to come before
 * `spreadLight`. The remaining functions change only the levels, not the pixels.
 */
#include "Black.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>

#include "Unpacked.h"

namespace {

constexpr unsigned kFewestFilters = 1000;  // smaller numbers name mosaics that aren't 2 × 2

// Returns the levels of `count` columns or rows, less their average. Missing ones count as average.
std::vector<float> withoutMean(std::vector<float> levels, size_t count, int moved) {
  // The mean covers all levels, even those dropped next. Levels 10, 12, 14 with `moved` 1 and
  // `count` 4 become 12, 14, 12, 12, and less the mean of 12 they are 0, 2, 0, 0.
  const float mean = std::reduce(levels.begin(), levels.end()) / static_cast<float>(std::max<size_t>(levels.size(), 1));
  levels.erase(levels.begin(), levels.begin() + std::min<ptrdiff_t>(moved, std::ssize(levels)));
  levels.resize(count, mean);
  for (float& level : levels) level -= mean;
  return levels;
}

// Repeats the pattern's row for `y` until `row` is full, cutting the last copy short. Rows wrap
// around: with two rows of 3 levels, y = 3 begins at 9 % 6 = 3, the second row. The pattern needs
// at least one level and a `rowLength` above zero.
void copyRow(const codexa::BlackPattern& pattern, size_t y, std::vector<float>& row) {
  const size_t length = pattern.rowLength;
  const auto begin = pattern.levels.begin() + static_cast<ptrdiff_t>(y * length % pattern.levels.size());
  for (size_t i = 0; i < row.size(); i += length)
    std::copy_n(begin, std::min(length, row.size() - i), row.begin() + static_cast<ptrdiff_t>(i));
}

// Returns a mosaic's pattern of black levels. Unless LibRaw applies the pattern, it is removed there, and only the
// lowest level is added to the general one.
codexa::BlackPattern takePattern(libraw_colordata_t& color, bool isApplied) {
  // LibRaw keeps the pattern's rows and columns in entries 4 and 5, and its levels from 6 on. A
  // size that doesn't fit the table gives an empty pattern and leaves `color` alone.
  const size_t rows = color.cblack[4], columns = color.cblack[5], count = rows * columns;
  if (!count || count > LIBRAW_CBLACK_SIZE - 6) return {};
  codexa::BlackPattern pattern{columns, {color.cblack + 6, color.cblack + 6 + count}};
  if (isApplied) return pattern;
  // For example, levels of 64, 66, 64, 70 add 64 to the general black and leave 0, 2, 0, 6.
  const float common = std::ranges::min(pattern.levels);
  for (float& level : pattern.levels) level -= common;
  color.black += static_cast<unsigned>(common);
  color.cblack[4] = color.cblack[5] = 0;
  return pattern;
}

}  // namespace

void restoreWhite(libraw_colordata_t& color) {
  const unsigned white = color.dng_levels.dng_whitelevel[0];
  // With black 512 and a white level of 16383 in the file, a maximum of 15871 shows that black was
  // subtracted, because the sum is 16383 again.
  if (color.black && color.maximum + color.black == white) color.maximum = white;
}

void evenBlack(libraw_rawdata_t& data, const codexa::UnevenBlack& uneven) {
  const auto& sizes = data.sizes;
  auto& levels = data.color;
  auto* const values = valuesOf(data);
  if (!values || sizes.left_margin + sizes.width > sizes.raw_width ||
      sizes.top_margin + sizes.height > sizes.raw_height)
    return;

  const size_t samples = samplesOf(data), colors = colorsOf(data);
  const unsigned filters = data.raw_image && data.iparams.filters > kFewestFilters ? data.iparams.filters : 0;
  const bool isApplied = filters && levels.cblack[4] <= 2 && levels.cblack[5] <= 2;
  const auto pattern = data.raw_image ? takePattern(levels, isApplied) : uneven.pattern;
  // A pattern that LibRaw applies counts as flat, since nothing has to be done about it here.
  const bool isFlat = isApplied || std::ranges::count(pattern.levels, 0) == std::ssize(pattern.levels);
  if (uneven.columns.empty() && uneven.rows.empty() && isFlat) return;

  const auto columns = withoutMean(uneven.columns, sizes.width, uneven.moved.column),
             rows = withoutMean(uneven.rows, sizes.height, uneven.moved.row);
  const auto white = static_cast<float>(levels.maximum);  // the white level doesn't change
  std::vector<float> repeated(sizes.width * colors);
  for (size_t y = 0; y < rows.size(); y++) {
    copyRow(pattern, y, repeated);
    auto* row = values + (y + sizes.top_margin) * (sizes.raw_pitch / 2) + sizes.left_margin * samples;
    for (size_t x = 0; x < columns.size(); x++, row += samples) {
      // `filters` has two bits for each place of the 2 × 2 mosaic. Without such a mosaic it is 0,
      // so the colour is 0 and `i` alone selects the level below.
      const size_t color = filters >> 2 * (2 * (y & 1) + (x & 1)) & 3;
      for (size_t i = 0; i < colors; i++) {
        const float own = repeated[x * colors + i], level = static_cast<float>(levels.black + levels.cblack[color + i]);
        // `after` is the distance from black to white that LibRaw will assume, `before` the real
        // one at this pixel. Stretching around white moves the real black to the assumed one: with
        // white 1000, level 100 and a column 10 above average, 110 becomes 1000 - 890 * 900 / 890
        // = 100.
        const float after = white - level - (isApplied ? own : 0);
        const float before = white - level - own - columns[x] - rows[y];
        const float gain = std::max(after, 1.0f) / std::max(before, 1.0f);
        row[i] = static_cast<uint16_t>(std::clamp(white - (white - row[i]) * gain + 0.5f, 0.0f, 65535.0f));
      }
    }
  }
}

codexa::SensorValues spreadLight(libraw_rawdata_t& data) {
  constexpr size_t kPeriod = codexa::SensorValues::kPeriod;
  const auto& sizes = data.sizes;
  auto& levels = data.color;
  const size_t samples = samplesOf(data), pitch = sizes.raw_pitch / 2;
  auto* const values = valuesOf(data);
  if (!values || sizes.left_margin + sizes.width > sizes.raw_width ||
      sizes.top_margin + sizes.height > sizes.raw_height)
    return {};
  // Starts at the image's first pixel behind the margins, so covered pixels aren't scaled below.
  codexa::SensorValues sensor{values + sizes.top_margin * pitch + sizes.left_margin * samples, sizes.width,
                              sizes.height, samples, pitch};

  const size_t rows = levels.cblack[4], columns = levels.cblack[5];
  const bool patterned = rows && columns && rows * columns <= LIBRAW_CBLACK_SIZE - 6;
  const unsigned filters = data.raw_image ? data.iparams.filters : 0;
  const auto colorAt = [&](size_t x, size_t y) -> size_t {
    if (filters == LIBRAW_XTRANS) return static_cast<size_t>(data.iparams.xtrans[y % 6][x % 6]) & 3;
    return filters > kFewestFilters ? filters >> 2 * (2 * (y & 1) + (x & 1)) & 3 : 0;
  };
  for (size_t i = 0; i < sensor.colors.size(); i++) {
    const size_t color = colorAt(i % kPeriod, i / kPeriod);
    // Merges both greens of a mosaic into 1, even if LibRaw numbers the second one 3.
    sensor.colors[i] = data.iparams.cdesc[color] == 'G' ? 1 : static_cast<uint8_t>(color);
  }
  constexpr float kRange = codexa::kSensorWhite - codexa::kSensorBlack;
  std::array<float, 4> whites;
  whites.fill(static_cast<float>(levels.maximum));
  // DNG files whose pixels have several colours may have a white level for each. LibRaw has considered that in the
  // white balance, which is undone here.
  if (data.iparams.dng_version && !data.raw_image) {
    std::array<float, 4> ranges{};
    const size_t colors = colorsOf(data);
    for (size_t c = 0; c < colors; c++) {
      const unsigned black = levels.black + levels.cblack[c], own = levels.dng_levels.dng_whitelevel[c];
      // A white level that isn't above black is unusable, so the general maximum stays.
      if (own > black) whites[c] = static_cast<float>(own);
      ranges[c] = std::max(whites[c] - static_cast<float>(black), 1.0f);
    }
    for (size_t c = 0; c < colors; c++)
      for (float* balance : {levels.cam_mul, levels.pre_mul}) balance[c] *= ranges[c] / std::ranges::max(ranges);
  }
  // Gains recur with both the mosaic and the black pattern, so one stretch as long as the product
  // of their periods is enough to fill a row.
  std::vector<float> repeated(std::min(kPeriod * (patterned ? columns : 1), sensor.width) * samples), gains;
  for (size_t y = 0; y < sensor.height; y++) {
    bool differs = gains.empty();  // whether the gains differ from the row above, which is rare
    for (size_t i = 0; i < repeated.size(); i++) {
      const size_t x = i / samples, color = colorAt(x, y) + i % samples;
      const unsigned added = patterned ? levels.cblack[6 + y % rows * columns + x % columns] : 0;
      const auto black = static_cast<float>(levels.black + levels.cblack[color] + added);
      const float gain = kRange / std::max(whites[i % samples] - black, 1.0f);
      // Stores the new gain and compares it with the one from the row above. `|=` always evaluates
      // its right side, so every gain is stored even after a difference was found.
      differs |= std::exchange(repeated[i], gain) != gain;
    }
    if (differs) {
      gains.resize(sensor.width * samples);
      for (size_t i = 0; i < gains.size(); i++) gains[i] = repeated[i % repeated.size()];
    }
    uint16_t* row = sensor.row(y);
    for (size_t i = 0; i < gains.size(); i++) {
      // White lands on kSensorWhite, and black on kSensorWhite - kRange, which is kSensorBlack.
      // Noise below black survives down to 0, while anything above white is cut.
      const float light = codexa::kSensorWhite - (whites[i % samples] - static_cast<float>(row[i])) * gains[i];
      row[i] = static_cast<uint16_t>(std::clamp<float>(light + 0.5f, 0, codexa::kSensorWhite));
    }
  }
  levels.maximum = codexa::kSensorWhite;
  levels.black = codexa::kSensorBlack;
  // This also clears the pattern's size, so that the black which is already accounted for isn't
  // subtracted again.
  std::fill_n(levels.cblack, std::size(levels.cblack), 0);
  return sensor;
}

void moveBlackPattern(libraw_colordata_t& color, codexa::Site by) {
  const size_t rows = color.cblack[4], columns = color.cblack[5];
  // Limiting each side first keeps the product from overflowing.
  if (!rows || !columns || rows > LIBRAW_CBLACK_SIZE || columns > LIBRAW_CBLACK_SIZE ||
      rows * columns > LIBRAW_CBLACK_SIZE - 6)
    return;
  // A copy is needed because the loop overwrites the table that it reads from. Moving the levels
  // 10, 20, 30, 40 of a 2 × 2 pattern by one column gives 20, 10, 40, 30.
  const std::vector<unsigned> levels(color.cblack + 6, color.cblack + 6 + rows * columns);
  for (size_t i = 0; i < levels.size(); i++)
    color.cblack[6 + i] = levels[(i / columns + static_cast<size_t>(by.row)) % rows * columns +
                                 (i % columns + static_cast<size_t>(by.column)) % columns];
}

// A pixel's black is the sum of a general level, one for its colour and one from the pattern. Each
// place gives up at most its smallest level, so none falls below zero and differences remain. With
// a general 100, colours 5, 3, 4, 3 and `most` 102, the general level drops to 0, the colours to
// 3, 1, 2, 1, and 102 is returned. With UINT_MAX, the result is all the black that pixels have in
// common.
unsigned lowerBlack(libraw_colordata_t& color, unsigned most) {
  const size_t patterned = std::min<size_t>(size_t{color.cblack[4]} * color.cblack[5], LIBRAW_CBLACK_SIZE - 6);
  const std::span<unsigned> places[] = {{&color.black, 1}, {color.cblack, 4}, {color.cblack + 6, patterned}};
  unsigned lowered = 0;
  for (const auto& levels : places) {
    const unsigned by = levels.empty() ? 0 : std::min(std::ranges::min(levels), most - lowered);
    for (unsigned& level : levels) level -= by;
    lowered += by;
  }
  return lowered;
}
