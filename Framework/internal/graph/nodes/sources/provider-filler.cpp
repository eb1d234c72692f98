#include "graph/nodes/sources/provider-filler.h"

#include <cstring>

#include "Pixway/Pixway.h"
#include "Work/Limits.h"
#include "core/print.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/source-failure.h"
#include "surface/planes.h"

namespace VL {

static IRect intersection(const IRect& a, const IRect& b) {
  return IRectFromLXRect(LXRectIntersection(LXRectFromIRect(a), LXRectFromIRect(b)));
}

// The bytes of a row. If two pixels share their chroma, the last pair is always stored whole.
size_t ProviderFiller::rowOf(uint64_t width) const {
  return format_bytes_per_row(widens() ? requested : source, format_is_ycc_422(source) ? width + width % 2 : width);
}

// The memory is cleared first, since it may have held another image, and the provider may leave out pixels.
void ProviderFiller::ask(uint8_t* memory, uint64_t plane, uint64_t rowBytes, const IRect& r) const {
  ClearRows(memory, r.height, rowBytes, PixelFormatType_from_format(source), plane);
  // Pixels with three channels are written to the end of the memory, so that each row can be widened in place.
  uint8_t* written = memory + (widens() ? 2 * r.width : 0);
  provider(written, plane, rowBytes, r.x, r.y, r.width, r.height);
  if (widens())
    PixwayConvert_RGB16UtoRGBA16U({written, r.height, r.width, rowBytes}, 65535, {memory, r.height, r.width, rowBytes});
}

IRect ProviderFiller::ofPlane(IRect r, size_t plane) const {
  if (plane == 0) return r;
  if (!format_is_ycc_444(source)) r = {r.x / 2, r.y, (r.width + 1) / 2, r.height};
  if (format_is_ycc_420(source)) r = {r.x, r.y / 2, r.width, (r.height + 1) / 2};
  return r;
}

struct ProviderFiller::Rows {
  uint8_t* base;
  uint64_t rowBytes;
  IRect rect;
  uint8_t* at(const IRect& part, size_t pixel) const {
    return base + static_cast<uint64_t>(part.y - rect.y) * rowBytes + static_cast<size_t>(part.x - rect.x) * pixel;
  }
};

void ProviderFiller::makeRoom(std::vector<uint8_t>& memory, const IRect& tile, uint64_t bytes) const {
  if (bytes <= memory.size()) return;
  if (!work::mayTakeMemory(bytes))
    throw SourceFailure(
        bwFormat("%s writes %zu x %zu pixels at once, for which there is no memory; "
                 "kVLImageProviderTileSize asks it for fewer",
                 client, tile.width, tile.height));
  memory.resize(bytes);
}

// Copies through memory for one tile, because a provider is only asked for whole tiles, and may write all bytes of its
// rows.
void ProviderFiller::copyTiles(const Rows& to) const {
  const size_t pixel = format_bytes_per_pixel(widens() ? requested : source);
  std::vector<uint8_t> memory;
  for (const IRect& tile : tiles) {
    const IRect part = intersection(tile, to.rect);
    if (part == IRectNull || !part.width || !part.height) continue;
    const uint64_t tileRow = rowOf(tile.width);
    makeRoom(memory, tile, tileRow * tile.height);
    ask(memory.data(), 0, tileRow, tile);
    const Rows from{memory.data(), tileRow, tile};
    for (uint64_t y = 0; y < part.height; y++)
      std::memcpy(to.at(part, pixel) + y * to.rowBytes, from.at(part, pixel) + y * tileRow, rowOf(part.width));
  }
}

bool ProviderFiller::operator()(const Ref<Plexa>& surface, const IRect& rect) const {
  return SurfaceApplyPlaneBlock(surface, [&](uint8_t* base, size_t plane, uint64_t, uint64_t, uint64_t rowBytes) {
           if (tiles.empty())
             ask(base, plane, rowBytes, ofPlane(rect, plane));
           else
             copyTiles({base, rowBytes, rect});
         }) == kPlexaSuccess;
}

}  // namespace VL
