/*
 * Turns lists of tile sizes into sorted edges, finds the tiles that a region meets by binary
 * search, and cuts rectangles out of larger surfaces without copying pixels. A region first
 * becomes a range of columns and rows, then rectangles that are clipped to the image. Both ways to
 * get a part of a surface go through the same cut, but only the one for a context checks that its
 * device can read the result.
 */
#include "graph/nodes/sources/tileable.h"

#include <algorithm>
#include <utility>

#include "Plexa/DeviceWork.h"
#include "Plexa/Keeping.h"
#include "core/hash.h"
#include "core/log.h"
#include "device/surface-cache.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/surface-node.h"
#include "surface/surface.h"

namespace VL {
namespace {

// Whether a size is smaller than the next one, or the last two differ.
bool vary(const std::vector<uint64_t>& sizes) {
  // Sizes {256, 256, 100} vary because the last two differ, while {300, 256, 256} do not: before
  // the last pair only growth counts.
  for (size_t i = 0; i + 1 < sizes.size(); i++)
    if (i + 2 < sizes.size() ? sizes[i] < sizes[i + 1] : sizes[i] != sizes[i + 1]) return true;
  return false;
}

// There is one edge more than there are sizes: {256, 256, 100} gives {0, 256, 512, 612}, and tile
// i lies between edges i and i + 1.
std::vector<int64_t> edges(const std::vector<uint64_t>& sizes) {
  std::vector<int64_t> edges{0};
  edges.reserve(sizes.size() + 1);
  for (const uint64_t size : sizes) edges.push_back(edges.back() + static_cast<int64_t>(size));
  return edges;
}

// The first tile that intersects a range, and how many do. `edges` are the borders between tiles.
std::pair<int32_t, uint64_t> tilesWithin(const std::vector<int64_t>& edges, int64_t from, uint64_t length) {
  // The first edge beyond `from` ends the tile that holds it. Skipping edge 0 makes a negative
  // start fall into tile 0.
  const auto first = std::upper_bound(edges.begin() + 1, edges.end(), from);
  // Starts one edge back, so that a range wholly before the first tile counts none, and leaves out
  // the last edge, so that a long range can't count a tile past the end. With edges {0, 256, 512,
  // 612}, start 200 and length 100 give tile 0 and a count of 2.
  const auto end = std::lower_bound(first - 1, edges.end() - 1, from + static_cast<int64_t>(length));
  return {static_cast<int32_t>(first - edges.begin() - 1), static_cast<uint64_t>(end - first + 1)};
}

SurfaceUse part_of(SurfaceUse whole, const IRect& held, const IRect& r) {
  if (held == r) return whole;
  const Ref<Plexa>& surface = whole.surface();
  const PlexaPlane& p = PlexaGetPlane(surface, 0);
  // `r` must lie within `held`. At 4 bytes per pixel and 4096 per row, a part 8 pixels right and 2
  // rows down starts 2 * 4096 + 8 * 4 = 8224 bytes in.
  char* first = static_cast<char*>(PlexaGetBaseAddress(surface)) + static_cast<uint64_t>(r.y - held.y) * p.bytesPerRow +
                static_cast<uint64_t>(r.x - held.x) / p.elementWidth * p.bytesPerElement;
  Ref<Plexa> part = CreateSurfaceWrapped(r.width, r.height, PlexaGetPixelFormat(surface), p.bytesPerRow, first);
  PlexaSetWhole(part, surface);
  // The part has no pixels of its own, so it carries the use of the whole along with it.
  PlexaKeep(part, std::make_shared<SurfaceUse>(std::move(whole)));
  return SurfaceUse(std::move(part));
}

}  // namespace

TileGrid::TileGrid(const std::vector<uint64_t>& widths, const std::vector<uint64_t>& heights) {
  // Without sides the grid reports no columns or rows. The maxima below need at least one size.
  if (widths.empty() || heights.empty()) return;
  sides_ = std::make_shared<const Sides>(Sides{.across = edges(widths),
                                               .down = edges(heights),
                                               .widest = std::ranges::max(widths),
                                               .tallest = std::ranges::max(heights),
                                               .vary = widths.size() > 1 && (vary(widths) || vary(heights))});
}

IRect TileGrid::tile(size_t column, size_t row) const {
  const int64_t x = sides_->across[column], y = sides_->down[row];
  return {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<uint64_t>(sides_->across[column + 1] - x),
          static_cast<uint64_t>(sides_->down[row + 1] - y)};
}

// The result is in tiles, not pixels: x and y are the first column and row, width and height their
// numbers.
IRect TileGrid::meeting(const IRect& r) const {
  if (!sides_) return {};
  const auto [column, columns] = tilesWithin(sides_->across, r.x, r.width);
  const auto [row, rows] = tilesWithin(sides_->down, r.y, r.height);
  return {column, row, columns, rows};
}

void TileGrid::add_to_hash(XXHashHelper& hash) const {
  if (!sides_) return;
  for (const auto* edges : {&sides_->across, &sides_->down})
    hash.add(edges->data(), edges->size() * sizeof edges->front());
}

TileGrid Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(uint64_t tileWidth, uint64_t tileHeight, uint64_t width,
                                                                uint64_t height) {
  // Rounds up: an image 1000 wide with tiles of 256 gets (1000 + 255) / 256 = 4 columns, which
  // reach to 1024.
  return {std::vector<uint64_t>((width + tileWidth - 1) / tileWidth, tileWidth),
          std::vector<uint64_t>((height + tileHeight - 1) / tileHeight, tileHeight)};
}

IRect Tileable::tileRect(size_t column, size_t row) const {
  if (column >= grid_.columns() || row >= grid_.rows()) {
    vl_logger_render().log(BWLog::Error,
                           "Request for a tile outside of expected indexes. Requested tile %zu %zu but only have %zu "
                           "tiles horizontally and %zu tile vertically",
                           column, row, grid_.columns(), grid_.rows());
    return IRectNull;
  }
  const IRect tile = grid_.tile(column, row);
  const auto x = static_cast<uint64_t>(tile.x), y = static_cast<uint64_t>(tile.y);
  // Keeps the unsigned subtractions below from wrapping around. In an image 1000 wide, the tile at
  // 768 is cut from 256 to 232.
  if (x > image_.width || y > image_.height) return IRectNull;
  return {tile.x, tile.y, std::min(tile.width, image_.width - x), std::min(tile.height, image_.height - y)};
}

SurfaceUse in_place(const Context& context, SurfaceUse whole, const IRect& held, const IRect& r) {
  if (!whole || held == r) return whole;
  SurfaceUse part = part_of(std::move(whole), held, r);
  const PixelFormat format = format_from_PixelFormatType(PlexaGetPixelFormat(part.surface()));
  // The test is made on the part, because its address and size differ from those of the whole.
  return reads_in_place(context, part.surface(), format) ? std::move(part) : SurfaceUse();
}

SurfaceUse kept_part(const SurfaceContent& content) {
  IRect held;
  SurfaceUse around = GetFilledSurfaceAround(content, held);
  return around ? part_of(std::move(around), held, content.rect) : SurfaceUse();
}

SurfaceUse Tileable::surfaceOfNewTiles(const Context&, const IRect&, uint64_t&) const { return {}; }

std::vector<IRect> Tileable::tilesIn(const IRect& r) const {
  const IRect some = grid_.meeting(r);
  const auto column = static_cast<size_t>(some.x), row = static_cast<size_t>(some.y);
  std::vector<IRect> tiles;
  for (size_t j = row; j < row + some.height; j++)
    for (size_t i = column; i < column + some.width; i++) tiles.push_back(tileRect(i, j));
  return tiles;
}

}  // namespace VL
