// Asks a provider for pixels and copies them into surfaces.
#pragma once
#include "device/surface-cache.h"
#include "graph/nodes/sources/provider-node.h"

namespace VL {

struct ProviderFiller {
  std::string client;
  ProviderBlock provider;
  PixelFormat source, requested;
  std::vector<IRect> tiles;  // the provider is asked for whole tiles; none: for exactly the requested pixels

  bool operator()(const Ref<Plexa>&, const IRect&) const;

 private:
  struct Rows;
  bool widens() const { return source == kVLFormatRGB16; }
  size_t rowOf(uint64_t width) const;
  IRect ofPlane(IRect, size_t plane) const;
  void ask(uint8_t* memory, uint64_t plane, uint64_t rowBytes, const IRect&) const;
  void makeRoom(std::vector<uint8_t>& memory, const IRect& tile, uint64_t bytes) const;
  void copyTiles(const Rows& to) const;
};

}  // namespace VL
