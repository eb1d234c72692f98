#include "graph/nodes/sources/tileable.h"

#include <algorithm>

#include "core/log.h"
#include "device/surface-cache.h"

namespace VL {
namespace {

// Whether a row of sizes is more than equal ones with a smaller last one.
template <class Size>
bool vary(size_t count, Size size) {
  for (size_t i = 0; i + 1 < count; i++)
    if (i + 2 < count ? size(i) < size(i + 1) : size(i) != size(i + 1)) return true;
  return false;
}

}  // namespace

TileGrid Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(uint64_t tileWidth, uint64_t tileHeight, uint64_t width,
                                                                uint64_t height) {
  return TileRectGridMakeFromWidthAndHeightArrays(
      std::vector<uint64_t>((width + tileWidth - 1) / tileWidth, tileWidth),
      std::vector<uint64_t>((height + tileHeight - 1) / tileHeight, tileHeight));
}

TileGrid Tileable::TileRectGridMakeFromWidthAndHeightArrays(const std::vector<uint64_t>& widths,
                                                            const std::vector<uint64_t>& heights) {
  TileGrid grid(widths.size());
  uint64_t x = 0;
  for (size_t column = 0; column < widths.size(); x += widths[column++]) {
    uint64_t y = 0;
    for (uint64_t height : heights) {
      grid[column].push_back({static_cast<int32_t>(x), static_cast<int32_t>(y), widths[column], height});
      y += height;
    }
  }
  return grid;
}

uint64_t Tileable::widestTile(const TileGrid& grid) {
  uint64_t widest = 0;
  for (auto& column : grid)
    if (!column.empty()) widest = std::max(widest, column[0].width);
  return widest;
}

uint64_t Tileable::tallestTile(const TileGrid& grid) {
  uint64_t tallest = 0;
  if (!grid.empty())
    for (const IRect& tile : grid[0]) tallest = std::max(tallest, tile.height);
  return tallest;
}

bool Tileable::findHasVaryingTileSizes(const TileGrid& grid) {
  if (grid.size() < 2 || grid[0].empty()) return false;
  return vary(grid.size(), [&](size_t i) { return grid[i].empty() ? 0 : grid[i][0].width; }) ||
         vary(grid[0].size(), [&](size_t i) { return grid[0][i].height; });
}

IRect Tileable::tileRect(size_t column, size_t row) const {
  const size_t rows = grid_.empty() ? 0 : grid_[0].size();
  if (column >= grid_.size() || row >= rows) {
    vl_logger_render().log(BWLog::Error,
                           "Request for a tile outside of expected indexes. Requested tile %zu %zu but only have %zu "
                           "tiles horizontally and %zu tile vertically",
                           column, row, grid_.size(), rows);
    return IRectNull;
  }
  const IRect tile = grid_[column][row];
  if (tile == IRectNull) return IRectNull;
  if (tile == IRectInfinite) return {0, 0, image_.width, image_.height};
  const auto x = std::max<int64_t>(tile.x, 0), y = std::max<int64_t>(tile.y, 0);
  const auto right = std::min<int64_t>(tile.x + tile.width, image_.width);
  const auto bottom = std::min<int64_t>(tile.y + tile.height, image_.height);
  if (right < x || bottom < y) return IRectNull;
  return {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<uint64_t>(right - x),
          static_cast<uint64_t>(bottom - y)};
}

SurfaceUse Tileable::surfaceOfNewTiles(const IRect&, uint64_t, uint64_t&) const { return {}; }

std::vector<IRect> Tileable::tilesIn(const IRect& r) const {
  const auto meet = [](int64_t a, uint64_t lengthOfA, int64_t b, uint64_t lengthOfB) {
    return a < b + static_cast<int64_t>(lengthOfB) && b < a + static_cast<int64_t>(lengthOfA);
  };
  std::vector<size_t> columns;
  for (size_t column = 0; column < grid_.size(); column++) {
    const IRect tile = tileRect(column, 0);
    if (meet(tile.x, tile.width, r.x, r.width)) columns.push_back(column);
  }
  std::vector<IRect> tiles;
  for (size_t row = 0; !columns.empty() && row < grid_[0].size(); row++) {
    const IRect tile = tileRect(columns[0], row);
    if (!meet(tile.y, tile.height, r.y, r.height)) continue;
    for (const size_t column : columns) tiles.push_back(tileRect(column, row));
  }
  return tiles;
}

}  // namespace VL
