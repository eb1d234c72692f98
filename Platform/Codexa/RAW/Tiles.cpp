#include "Codexa/RAW/Tiles.h"

#include <algorithm>

#include "Basework/Number.h"

std::optional<std::vector<uint8_t>> LXRowsOfTiles(std::span<const uint8_t> file, const LXTagDirectory& picture) {
  const auto number = [&](uint16_t tag, size_t otherwise = 0, size_t index = 0) -> size_t {
    const auto found = picture.find(tag);
    if (found == picture.end() || index >= found->second.count()) return otherwise;
    return static_cast<size_t>(std::clamp(found->second.number(index), 0.0, 4294967295.0));
  };
  constexpr uint16_t kWidth = 256, kHeight = 257, kBits = 258, kCompression = 259, kSamples = 277, kTileWidth = 322,
                     kTileHeight = 323, kTiles = 324;
  constexpr size_t kMostSide = 1 << 20, kMostBits = 128;
  if (!picture.contains(kTiles) || number(kCompression, 1) != 1) return {};
  const size_t width = number(kWidth), height = number(kHeight), bits = number(kBits) * number(kSamples, 1);
  const size_t tileWidth = number(kTileWidth), tileHeight = number(kTileHeight);
  const size_t rowBytes = (width * bits + 7) / 8, tileRowBytes = tileWidth * bits / 8;
  std::vector<uint8_t> rows;
  if (std::max({width, height, tileWidth, tileHeight}) > kMostSide || bits > kMostBits || !rowBytes || !height ||
      !tileRowBytes || !tileHeight || tileWidth * bits % 8 || rowBytes > file.size() / height)
    return rows;

  rows.resize(rowBytes * height);
  const size_t across = (width + tileWidth - 1) / tileWidth;
  for (size_t y = 0; y < height; y++)
    for (size_t column = 0; column < across; column++) {
      const size_t begin = column * tileRowBytes, count = std::min(tileRowBytes, rowBytes - begin);
      const size_t from = number(kTiles, file.size(), y / tileHeight * across + column) + y % tileHeight * tileRowBytes;
      if (from > file.size() || count > file.size() - from) return std::vector<uint8_t>();
      std::copy_n(&file[from], count, &rows[y * rowBytes + begin]);
    }
  return rows;
}
