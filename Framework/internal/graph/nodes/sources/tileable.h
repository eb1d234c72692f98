// Sources that deliver their pixels tile by tile: a grid of rectangles, and the name under which the surface cache
// keeps what they deliver.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "core/geometry.h"

namespace VL {

class Context;
class SurfaceUse;
class XXHashHelper;
struct SurfaceContent;

// Returns a part of a surface that holds the rectangle `held`, without a copy. Empty if the context's device can only
// read a copy.
SurfaceUse in_place(const Context&, SurfaceUse whole, const IRect& held, const IRect&);
// Returns the content if the surface cache holds it, perhaps as a part of a larger surface.
SurfaceUse kept_part(const SurfaceContent&);

// Tiles in columns and rows, counted from the origin. Only their edges are kept: a map has billions of tiles.
class TileGrid {
 public:
  TileGrid() = default;  // the image is one tile
  TileGrid(const std::vector<uint64_t>& widths, const std::vector<uint64_t>& heights);

  size_t columns() const { return sides_ ? sides_->across.size() - 1 : 0; }
  size_t rows() const { return sides_ ? sides_->down.size() - 1 : 0; }
  bool hasSeveral() const { return columns() * rows() > 1; }
  IRect tile(size_t column, size_t row) const;
  IRect meeting(const IRect&) const;  // the columns and rows that intersect the rectangle
  uint64_t widestTile() const { return sides_ ? sides_->widest : 0; }
  uint64_t tallestTile() const { return sides_ ? sides_->tallest : 0; }
  // Whether any tile but those of the last column and row is smaller than its follower, or the last two differ.
  bool findHasVaryingTileSizes() const { return sides_ && sides_->vary; }
  void add_to_hash(XXHashHelper&) const;

 private:
  struct Sides {
    std::vector<int64_t> across, down;  // where each tile begins, and where the last one ends
    uint64_t widest, tallest;
    bool vary;
  };
  std::shared_ptr<const Sides> sides_;
};

class Tileable {
 public:
  // The cost of delivering surfaces.
  struct Stats {
    double seconds = 0;
    uint64_t pixels = 0;
  };

  // The last column and row may reach past the image. A tile has at least one pixel.
  static TileGrid TileRectGridMakeEqualSizedTilesWithImageSize(uint64_t tileWidth, uint64_t tileHeight, uint64_t width,
                                                               uint64_t height);
  static TileGrid TileRectGridMakeFromWidthAndHeightArrays(const std::vector<uint64_t>& widths,
                                                           const std::vector<uint64_t>& heights) {
    return {widths, heights};
  }

  const TileGrid& grid() const { return grid_; }
  IRect tileRect(size_t column, size_t row) const;  // inside the image; null, and logged, when there is no such tile
  std::vector<IRect> tilesIn(const IRect&) const;   // the tiles that intersect the rectangle, row by row
  virtual uint32_t surfaceFormat() const = 0;  // the format code of the surfaces that hold tiles; 0 if there is none
  // `pixels` counts those that had to be computed.
  virtual SurfaceUse tileSurface(const IRect&, uint64_t frame, uint64_t& pixels) const = 0;
  // Returns one surface for a region if most of its tiles aren't in the cache. It is kept instead of those tiles,
  // because a surface for each of them would cost several times as much. Empty if that doesn't pay.
  virtual SurfaceUse surfaceOfNewTiles(const Context&, const IRect&, uint64_t& pixels) const;
  virtual std::string cacheIdentity(uint64_t frame) const { return identity_; }

 protected:
  Tileable(TileGrid grid, ISize image) : grid_(std::move(grid)), image_(image) {}
  ~Tileable() = default;
  void updateCacheIdentity(std::string identity) { identity_ = std::move(identity); }
  const std::string& identity() const { return identity_; }

 private:
  const TileGrid grid_;
  const ISize image_;
  std::string identity_;
};

}  // namespace VL
