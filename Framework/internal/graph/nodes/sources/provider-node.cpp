#include "graph/nodes/sources/provider-node.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "Pixway/Pixway.h"
#include "Plexa/Keeping.h"
#include "Work/Limits.h"
#include "core/hash.h"
#include "core/print.h"
#include "core/timer.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/source-failure.h"
#include "graph/nodes/sources/surface-node.h"
#include "surface/planes.h"

namespace VL {
namespace {

IRect intersection(const IRect& a, const IRect& b) {
  return IRectFromLXRect(LXRectIntersection(LXRectFromIRect(a), LXRectFromIRect(b)));
}

// Where two pixels share their chroma, a provider may leave out the last Cr of an odd width, which belongs to a pixel
// that nobody sees. Then it is that of the pair before.
class LastPairs {
 public:
  LastPairs(uint8_t* memory, uint64_t rowBytes, const IRect& r, PixelFormat f)
      : rowBytes_(rowBytes), rows_(format_is_ycc_422(f) && !format_is_ycc_biplanar(f) && r.width % 2 ? r.height : 0) {
    const bool lumaIsFirst = f == kVLFormatYCbYCr8 || f == kVLFormatYCbYCr8f;
    last_ = memory + 2 * r.width + (lumaIsFirst ? 1 : 0);
    hasOthers_ = r.width > 1;
    for (uint64_t y = 0; y < rows_; y++) last_[y * rowBytes_] = kNone;
  }
  void complete() const {
    for (uint64_t y = 0; y < rows_; y++)
      if (uint8_t& cr = last_[y * rowBytes_]; cr == kNone) cr = hasOthers_ ? *(&cr - 4) : 128;
  }

 private:
  static constexpr uint8_t kNone = 1;  // further from gray than any colour
  const uint64_t rowBytes_, rows_;
  uint8_t* last_;
  bool hasOthers_;
};

// Asks a provider for pixels and lays them into surfaces.
struct Filler {
  std::string client;
  ProviderBlock provider;
  PixelFormat source, requested;
  std::vector<IRect> tiles;      // what the provider can be asked for; none: the very pixels that are wanted
  std::vector<SurfaceUse> made;  // of those tiles, where they are there already

  bool widens() const { return source == kVLFormatRGB16; }
  // Of so many pixels. Where two of them share their chroma, the second one belongs to the row even if nobody sees it.
  size_t rowOf(uint64_t width) const {
    return format_bytes_per_row(widens() ? requested : source, format_is_ycc_422(source) ? width + width % 2 : width);
  }

  // What the provider leaves out is clear: the memory may have held another picture.
  void ask(uint8_t* memory, uint64_t plane, uint64_t rowBytes, const IRect& r) const {
    ClearRows(memory, r.height, rowBytes, PixelFormatType_from_format(source), plane);
    const LastPairs pairs(memory, rowBytes, r, source);
    // Narrow pixels go to the end of the rows' place, so that each row can widen in place.
    uint8_t* written = memory + (widens() ? 2 * r.width : 0);
    provider(written, plane, rowBytes, r.x, r.y, r.width, r.height);
    pairs.complete();
    if (widens())
      PixwayConvert_RGB16UtoRGBA16U({written, r.height, r.width, rowBytes}, 65535,
                                    {memory, r.height, r.width, rowBytes});
  }

  IRect ofPlane(IRect r, size_t plane) const {
    if (plane == 0) return r;
    if (!format_is_ycc_444(source)) r = {r.x / 2, r.y, (r.width + 1) / 2, r.height};
    if (format_is_ycc_420(source)) r = {r.x, r.y / 2, r.width, (r.height + 1) / 2};
    return r;
  }

  struct Rows {
    uint8_t* base;
    uint64_t rowBytes;
    IRect rect;
    uint8_t* at(const IRect& part, size_t pixel) const {
      return base + static_cast<uint64_t>(part.y - rect.y) * rowBytes + static_cast<size_t>(part.x - rect.x) * pixel;
    }
  };
  void copyShared(const Rows& from, const Rows& to) const {
    const IRect part = intersection(from.rect, to.rect);
    if (part == IRectNull) return;
    const size_t pixel = format_bytes_per_pixel(widens() ? requested : source);
    for (uint64_t y = 0; y < part.height; y++)
      std::memcpy(to.at(part, pixel) + y * to.rowBytes, from.at(part, pixel) + y * from.rowBytes, rowOf(part.width));
  }

  void makeRoom(std::vector<uint8_t>& memory, const IRect& tile, uint64_t bytes) const {
    if (bytes <= memory.size()) return;
    if (!work::mayTakeMemory(bytes))
      throw SourceFailure(
          bwFormat("%s writes %zu x %zu pixels at once, for which there is no memory; "
                   "kVLImageProviderTileSize asks it for fewer",
                   client, tile.width, tile.height));
    memory.resize(bytes);
  }

  // Through memory that holds one tile, since a provider is only ever asked for whole ones, and may write all bytes of
  // its rows.
  void copyTiles(const Rows& to) const {
    std::vector<uint8_t> memory;
    for (size_t i = 0; i < tiles.size(); i++) {
      const IRect& tile = tiles[i];
      const IRect part = intersection(tile, to.rect);
      if (part == IRectNull || !part.width || !part.height) continue;
      if (i < made.size() && made[i]) {
        SurfaceApplyPlaneReadOnlyBlock(made[i].surface(),
                                       [&](uint8_t* base, size_t, uint64_t, uint64_t, uint64_t rowBytes) {
                                         copyShared({base, rowBytes, tile}, to);
                                       });
        continue;
      }
      const uint64_t tileRow = rowOf(tile.width);
      makeRoom(memory, tile, tileRow * tile.height);
      ask(memory.data(), 0, tileRow, tile);
      copyShared({memory.data(), tileRow, tile}, to);
    }
  }

  bool operator()(const Ref<Plexa>& surface, const IRect& rect) const {
    return SurfaceApplyPlaneBlock(surface, [&](uint8_t* base, size_t plane, uint64_t, uint64_t, uint64_t rowBytes) {
             if (tiles.empty())
               ask(base, plane, rowBytes, ofPlane(rect, plane));
             else
               copyTiles({base, rowBytes, rect});
           }) == kPlexaSuccess;
  }
};

std::string makeCacheID(ImageLeafContentDigest digest, const Queue& queue, uint64_t frame) {
  if (digest) return bwFormat("ProvAssembled %llu", digest);
  const void* address = queue.get();
  return frame ? bwFormat("ProvAssembled %p frame %llu", address, frame) : bwFormat("ProvAssembled %p", address);
}

}  // namespace

ProviderNode::ProviderNode(ImageIndex image, ImageLeafContentDigest digest, const Provider& provider,
                           PixelFormat requested, const SourceModes& modes)
    : LeafNode(image, digest, requested, provider.size, modes),
      Tileable(provider.grid, provider.size),
      provider_(provider) {
  if (provider_.sharesFrames) updateCacheIdentity(makeCacheID(contentDigest_, provider_.fillQueue, 0));
}

void ProviderNode::set_provider(ImageIndex image, ImageLeafContentDigest digest, const Provider& provider) {
  imageIndex_ = image;
  contentDigest_ = digest;
  provider_ = provider;
  if (provider_.sharesFrames) updateCacheIdentity(makeCacheID(contentDigest_, provider_.fillQueue, 0));
}

void ProviderNode::release_resources() {
  provider_.write = nullptr;
  provider_.fillQueue = nullptr;
  updateCacheIdentity({});
}

std::string ProviderNode::cacheIdentity(uint64_t frame) const {
  return provider_.sharesFrames && !identity().empty() ? identity()
                                                       : makeCacheID(contentDigest_, provider_.fillQueue, frame);
}

bool ProviderNode::may_be_extended_range() const {
  return modes_.alpha == AlphaMode::Premultiplied || format_is_float(provider_.format);
}

uint32_t ProviderNode::surfaceFormat() const { return PixelFormatType_from_format(texture_.format); }

ISize ProviderNode::roiAlignment() const {
  if (surfaceFormat()) return {4, 4};
  return {std::clamp<uint64_t>(grid().widestTile(), 16, 512), std::clamp<uint64_t>(grid().tallestTile(), 16, 512)};
}

vec2 ProviderNode::chroma_scale_fix() const {
  if (plane_count() != 2) return {1, 1};
  return chroma_scale(provider_.format, size_, {(size_.width + 1) / 2, (size_.height + 1) / 2});
}

SurfaceContent ProviderNode::contentOf(uint64_t frame, const IRect& rect) const {
  // Without a digest the content is this image's alone.
  return {.format = surfaceFormat(),
          .rect = rect,
          .identifier = cacheIdentity(frame),
          .imageIndex = contentDigest_ ? 0 : imageIndex_,
          .holder = imageIndex_};
}

SurfaceUse ProviderNode::surfaceOf(uint64_t frame, const IRect& rect, uint64_t& pixels) const {
  const IRect all{0, 0, size_.width, size_.height};
  Filler filler{clientName(), provider_.write, provider_.format, texture_.format, {}, {}};
  if (plane_count() == 1 && !lies_in_memory()) {
    filler.tiles = is_one_tile() ? std::vector{all} : tilesIn(rect);
    // A request for exactly one tile needs no copy.
    if (std::ranges::find(filler.tiles, rect) != filler.tiles.end()) filler.tiles.clear();
    // What had to make all of the picture for one part is kept for the others.
    if (is_made_whole() && !filler.tiles.empty()) filler.made.push_back(surfaceOf(frame, all, pixels));
  }
  return GetSurfaceFromClient(
      clientName(), contentOf(frame, rect), provider_.fillQueue, [&](const Ref<Plexa>& surface) {
        pixels = rect.width * rect.height;
        const bool filled = filler(surface, rect);
        if (!filler.made.empty() && filler.made[0] && !GetValidSurfaceFromCache(contentOf(frame, all), 1))
          ForgetSurfaceContent(surface);
        return filled;
      });
}

Ref<Plexa> ProviderNode::view(const Context& context, const IRect& r) const {
  const PixelMemory& memory = provider_.memory;
  if (!memory.first || texture_.format != provider_.format) return nullptr;
  const uint8_t* first =
      memory.first + static_cast<uint64_t>(r.y) * memory.rowBytes + static_cast<uint64_t>(r.x) * memory.pixelBytes;
  const auto part =
      CreateSurfaceWrapped(r.width, r.height, surfaceFormat(), memory.rowBytes, const_cast<uint8_t*>(first));
  if (!part || !reads_in_place(context, part, provider_.format)) return nullptr;
  PlexaKeep(part, std::make_shared<const ProviderBlock>(provider_.write));
  return part;
}

SurfaceUse ProviderNode::surfaceForROI(Context& context, const LXRect& r, Stats& stats) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "surface_for_roi_from_prov", 0,
                                   "[%g %g %g %g]", r.x, r.y, r.width, r.height);
  const auto start = std::chrono::steady_clock::now();
  const IRect rect = IRectFromLXRect(r);
  if (Ref<Plexa> part = view(context, rect)) return SurfaceUse(std::move(part));
  uint64_t pixels = 0;
  SurfaceUse surface;
  if (const IRect all{0, 0, size_.width, size_.height}; is_made_whole())
    surface = in_place(context, surfaceOf(context.frameNumber, all, pixels), all, rect);
  if (!surface) surface = surfaceOf(context.frameNumber, rect, pixels);
  stats.seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  stats.pixels += rect.width * rect.height;
  return surface;
}

SurfaceUse ProviderNode::tileSurface(const IRect& tile, uint64_t frame, uint64_t& pixels) const {
  SurfaceUse kept = kept_part(contentOf(frame, tile));
  return kept ? std::move(kept) : surfaceOf(frame, tile, pixels);
}

SurfaceUse ProviderNode::surfaceOfNewTiles(const Context& context, const IRect& rect, uint64_t& pixels) const {
  const uint64_t frame = context.frameNumber;
  IRect held;
  if (SurfaceUse kept = GetFilledSurfaceAround(contentOf(frame, rect), held))
    return in_place(context, std::move(kept), held, rect);
  const auto isInside = [&](const IRect& tile) { return intersection(tile, rect) == tile; };
  const auto isMost = [&](uint64_t some) { return 2 * some > rect.width * rect.height; };

  Filler filler{clientName(), provider_.write, provider_.format, texture_.format, tilesIn(rect), {}};
  uint64_t inside = 0, fresh = 0;
  for (const IRect& tile : filler.tiles) inside += isInside(tile) ? tile.width * tile.height : 0;
  if (!isMost(inside)) return {};
  for (const IRect& tile : filler.tiles) {
    filler.made.push_back(kept_part(contentOf(frame, tile)));
    if (!filler.made.back() && isInside(tile)) fresh += tile.width * tile.height;
  }
  if (!isMost(fresh)) return {};
  for (size_t i = 0; i < filler.tiles.size(); i++) {
    if (filler.made[i] || isInside(filler.tiles[i])) continue;
    uint64_t made = 0;
    filler.made[i] = surfaceOf(frame, filler.tiles[i], made);
    if (!filler.made[i]) return {};
    pixels += made;
  }
  return GetSurfaceFromClient(clientName(), contentOf(frame, rect), provider_.fillQueue,
                              [&](const Ref<Plexa>& surface) {
                                pixels += fresh;
                                return filler(surface, rect);
                              });
}

void ProviderNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  if (contentDigest_) {
    hash.add(contentDigest_);
  } else {
    hash.add(imageIndex_);
    if (!provider_.sharesFrames) hash.add(frame);
  }
  hash.add(provider_.format);
  add_modes_to_hash(hash);
}

void ProviderNode::print_for_graph_core(FILE* f, const NodeText& text) const {
  const char separator = text.compact ? ' ' : '\n';
  if (contentDigest_)
    fprintf(f, "provider content:%016llX", contentDigest_);
  else
    fprintf(f, "provider %d", imageIndex_);
  if (!provider_.name.empty()) fprintf(f, ":%s", provider_.name.substr(0, 63));
  fprintf(f, " %s%s %ldx%ld", texture_.srgb ? "s" : "", name_for_format(provider_.format), size_.width, size_.height);
  if (grid().columns())
    fprintf(f, "%ctile=%s%zux%zu", separator, grid().findHasVaryingTileSizes() ? "varying with max " : "",
            grid().widestTile(), grid().tallestTile());
  if (const std::string words = modes_.words(); !words.empty()) fprintf(f, "%c%s", separator, words.substr(1));
}

}  // namespace VL
