/*
 * Copies the bytes of an uncompressed picture out of its tiles or scattered strips into one buffer
 * of plain rows. The tags give the geometry, and strips go through the same loop as tiles of full
 * width. Compressed pictures and strips that are already in sequence end early with nullopt, while
 * sizes or offsets that don't fit the file give an empty vector.
 */
#include "Codexa/RAW/Tiles.h"

#include <algorithm>

std::optional<std::vector<uint8_t>> LXRowsOfTiles(std::span<const uint8_t> file, const LXTagDirectory& picture) {
  const auto number = [&](uint16_t tag, size_t otherwise = 0, size_t index = 0) -> size_t {
    const auto found = picture.find(tag);
    if (found == picture.end() || index >= found->second.count()) return otherwise;
    return static_cast<size_t>(std::clamp(found->second.number(index), 0.0, 4294967295.0));
  };
  constexpr uint16_t kWidth = 256, kHeight = 257, kBits = 258, kCompression = 259, kStrips = 273, kSamples = 277,
                     kStripHeight = 278, kTileWidth = 322, kTileHeight = 323, kTiles = 324;
  constexpr size_t kMostSide = 1 << 20, kMostBits = 128;
  if (number(kCompression, 1) != 1) return {};
  const size_t width = number(kWidth), height = number(kHeight), bits = number(kBits) * number(kSamples, 1);
  const size_t rowBytes = (width * bits + 7) / 8;
  // A strip is a tile as wide as the picture.
  const bool isTiled = picture.contains(kTiles);
  const uint16_t places = isTiled ? kTiles : kStrips;
  const size_t tileWidth = isTiled ? number(kTileWidth) : width;
  const size_t tileHeight = number(isTiled ? kTileHeight : kStripHeight);
  const size_t tileRowBytes = isTiled ? tileWidth * bits / 8 : rowBytes;
  const auto followOneAnother = [&] {
    const size_t first = number(places), strips = tileHeight ? (height + tileHeight - 1) / tileHeight : 0;
    // A number of offsets that doesn't fit the height also counts as in sequence, so such strips
    // are left as they are.
    if (const auto found = picture.find(places); found == picture.end() || found->second.count() != strips) return true;
    for (size_t i = 1; i < strips; i++)
      if (number(places, 0, i) != first + i * tileHeight * rowBytes) return false;
    return true;
  };
  if (!isTiled && followOneAnother()) return {};
  std::vector<uint8_t> rows;
  // Comes before the allocation and the divisions below: no divisor is 0 after it, and the rows
  // can't take more bytes than the file has.
  if (std::max({width, height, tileWidth, tileHeight}) > kMostSide || bits > kMostBits || !rowBytes || !height ||
      !tileRowBytes || !tileHeight || (isTiled && tileWidth * bits % 8) || rowBytes > file.size() / height)
    return rows;

  rows.resize(rowBytes * height);
  const size_t across = (width + tileWidth - 1) / tileWidth;
  for (size_t y = 0; y < height; y++)
    for (size_t column = 0; column < across; column++) {
      // The last tile may reach past the picture. With 500 pixels of 16 bits and tiles of 256, the
      // second begins at byte 512 and gives 488 of its 512 bytes.
      const size_t begin = column * tileRowBytes, count = std::min(tileRowBytes, rowBytes - begin);
      // A missing offset reads as the file's size, which fails the next check because `count` is
      // at least 1.
      const size_t from = number(places, file.size(), y / tileHeight * across + column) + y % tileHeight * tileRowBytes;
      if (from > file.size() || count > file.size() - from) return std::vector<uint8_t>();
      std::copy_n(&file[from], count, &rows[y * rowBytes + begin]);
    }
  return rows;
}
