/*
 * Turns palette indices and gray values into 8-bit pixels. tableOf works out the colour of each
 * possible value once, and lookUp copies entries from that table for a run of pixels. lookUp
 * indexes the table unchecked, so an empty one must be refused before.
 */
#include "Palette.h"

#include <algorithm>
#include <cstring>

#include "Samples.h"

std::vector<Entry> tableOf(TIFF* t, const Layout& l) {
  std::vector<Entry> table(size_t{1} << l.bits);
  if (l.isGray()) {
    // With 2 bits, the values 0 to 3 become 0, 85, 170 and 255.
    for (size_t i = 0; i < table.size(); i++) table[i][0] = in8Bits(static_cast<uint32_t>(i), l.bits);
    return table;
  }
  uint16_t* map[3];
  if (!TIFFGetField(t, TIFFTAG_COLORMAP, &map[0], &map[1], &map[2])) return {};
  // Some old programs wrote 8-bit values into the 16-bit palette.
  const bool wide = std::ranges::any_of(
      map, [&](const uint16_t* c) { return std::any_of(c, c + table.size(), [](uint16_t v) { return v > 0xff; }); });
  for (size_t i = 0; i < table.size(); i++)
    for (size_t c = 0; c < 3; c++) table[i][c] = static_cast<uint8_t>(wide ? map[c][i] >> 8 : map[c][i]);
  return table;
}

void lookUp(const Run& run, const Layout& l, std::span<const Entry> table, const Target& to) {
  const size_t pixel = to.kind.bytes();
  const uint32_t last = (1u << l.bits) - 1;
  const auto valueAt = [&](size_t sample) -> uint32_t {
    if (l.bits > 8) return sampleAt(run.bytes, sample, l.bits);
    const size_t bit = sample * l.bits;  // 1, 2, 4 or 8 bits never cross a byte's end
    // With 2 bits, sample 5 starts at bit 10: byte 1 is shifted right by 8 - 2 - 2 = 4, and the
    // mask keeps two bits.
    return run.bytes[bit / 8] >> (8 - l.bits - bit % 8) & last;
  };
  uint8_t* out = to.at(run.x, run.y);
  if (run.first == 0 && to.kind.gray)
    for (size_t i = 0; i < run.length; i++) out[i * pixel] = table[valueAt(i * run.stride)][0];
  else if (run.first == 0)
    for (size_t i = 0; i < run.length; i++)
      std::memcpy(out + i * pixel, &table[valueAt(i * run.stride)], sizeof(Entry));
  if (run.first + run.used == 1) return;
  // Alpha follows the index, or comes first in a run without one. It is written last, because
  // copying an Entry also sets the fourth byte.
  const size_t alpha = run.first == 0 ? 1 : 0;
  for (size_t i = 0; i < run.length; i++) out[i * pixel + pixel - 1] = in8Bits(valueAt(i * run.stride + alpha), l.bits);
}
