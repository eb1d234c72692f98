/*
 * Decides whether the byte counts of an uncompressed TIFF can be ignored, by working out from the
 * image's dimensions how many bytes each strip or tile needs. `decode` asks this first, and opens
 * the file anew if the answer is yes.
 */
#include "Lengths.h"

#include <algorithm>
#include <utility>
#include <vector>

bool areLengthsDispensable(TIFF* t, codexa::File file) {
  uint16_t compression = COMPRESSION_NONE, planar = PLANARCONFIG_CONTIG, samples = 1;
  uint32_t height = 0, stripHeight = 0;
  TIFFGetFieldDefaulted(t, TIFFTAG_COMPRESSION, &compression);
  TIFFGetFieldDefaulted(t, TIFFTAG_PLANARCONFIG, &planar);
  TIFFGetFieldDefaulted(t, TIFFTAG_SAMPLESPERPIXEL, &samples);
  TIFFGetField(t, TIFFTAG_IMAGELENGTH, &height);
  TIFFGetFieldDefaulted(t, TIFFTAG_ROWSPERSTRIP, &stripHeight);
  const bool tiled = TIFFIsTiled(t);
  const uint32_t count = tiled ? TIFFNumberOfTiles(t) : TIFFNumberOfStrips(t);
  const uint32_t planes = planar == PLANARCONFIG_SEPARATE ? samples : 1;
  if (compression != COMPRESSION_NONE || !stripHeight || !planes || count < planes) return false;
  const auto neededFor = [&](uint32_t part) {
    if (tiled) return static_cast<uint64_t>(TIFFTileSize(t));
    // The last strip of a plane may be shorter: with 100 rows in strips of 30, part 3 starts at
    // row 90 and needs 10 rows. The remainder restarts the count for each separate plane.
    const uint64_t top = std::min<uint64_t>(uint64_t{part % (count / planes)} * stripHeight, height);
    return static_cast<uint64_t>(
        TIFFVStripSize(t, static_cast<uint32_t>(std::min<uint64_t>(stripHeight, height - top))));
  };
  bool areWrong = false;
  std::vector<std::pair<uint64_t, uint64_t>> parts;  // the offsets at which each strip or tile begins and ends
  for (uint32_t i = 0; i < count; i++) {
    const uint64_t place = TIFFGetStrileOffset(t, i), length = TIFFGetStrileByteCount(t, i), needed = neededFor(i);
    // The offset is compared first, so that the subtraction can't wrap around.
    if (!place || place > file.size() || needed > file.size() - place || (length && length < needed)) return false;
    areWrong |= !length || length > file.size() - place;
    parts.emplace_back(place, place + needed);
  }
  if (!areWrong) return false;
  std::ranges::sort(parts);
  // After sorting, comparing neighbours is enough. Parts may touch, but not overlap.
  return std::ranges::adjacent_find(parts, [](auto& a, auto& b) { return b.first < a.second; }) == parts.end();
}
