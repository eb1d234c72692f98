// Reduces a large source that comes in tiles. Only a few of its tiles are in memory at a time, so that a view of a
// whole map takes little more memory than it shows.
#pragma once
#include "Lattix/LightCodes.h"
#include "graph/nodes/sources/provider-node.h"

namespace VL {

class SmallerTiles {
 public:
  static constexpr PixelFormat kFormat = kVLFormatRGBA16;
  // Always the same reduction, so that tiles that were read once serve all zoom levels. Smaller views are scaled from
  // it.
  static constexpr int32_t kHalvings = 2;
  static bool exist(PixelFormat, const TileGrid&, ISize, const Ref<LXColorSpace>&);
  SmallerTiles(Ref<ProviderNode> whole, PixelFormat, ISize, const Ref<LXColorSpace>&, const Halvings&);

  ISize size() const { return halvings_.of(size_); }
  TileGrid grid() const;  // the tiles of the reduced image
  void write(uint8_t* memory, uint64_t rowBytes, const IRect&) const;

 private:
  IRect part(int64_t x, int64_t y, uint64_t width, uint64_t height) const;

  const Ref<ProviderNode> whole_;
  const bool isReversed_;
  const ISize size_;
  const LXLightCodes codes_;
  const Halvings halvings_;
};

}  // namespace VL
