/*
 * Implements an image source whose pixels come from a callback, the provider, and are kept in
 * cached surfaces. Requests for a region or a tile both end in surfaceOf, which describes the
 * wanted content to the surface cache and hands it a Filler to run if the pixels have to be made.
 * The Filler calls the provider directly on the surface or, for tiled images, through a buffer for
 * one tile. The cache identity decides whether frames share surfaces, so it is rebuilt whenever
 * the digest or the queue changes.
 */
#include "graph/nodes/provider-node.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "Pixway/Pixway.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "core/timer.h"
#include "format/pixel-format-type.h"
#include "render/context.h"
#include "render/surface-cache.h"
#include "surface/planes.h"

namespace VL {
namespace {

IRect intersection(const IRect& a, const IRect& b) {
  return IRectFromLXRect(LXRectIntersection(LXRectFromIRect(a), LXRectFromIRect(b)));
}

// Asks a provider for pixels and lays them into surfaces.
struct Filler {
  ProviderBlock provider;
  // The provider writes `source`; the surface holds `requested`. Only RGB16 is converted between
  // the two here.
  PixelFormat source, requested;
  std::vector<IRect> tiles;  // what the provider can be asked for; none: the very pixels that are wanted

  bool widens() const { return source == kVLFormatRGB16; }

  // For RGB16 of width w, the narrow row starts at byte 2w and fills the place up to 8w. Pixel i
  // moves from 2w + 6i to 8i, which never reaches a pixel still to be read: with w = 4, pixel 0 is
  // written to bytes 0 to 7 and pixel 1 is read from byte 14. So rowBytes must have room for 8
  // bytes per pixel, and the added channel is filled with 65535.
  void ask(uint8_t* memory, uint64_t plane, uint64_t rowBytes, const IRect& r) const {
    // Narrow pixels go to the end of the rows' place, so that each row can widen in place.
    uint8_t* written = memory + (widens() ? 2 * r.width : 0);
    provider(written, plane, rowBytes, r.x, r.y, r.width, r.height);
    if (widens())
      PixwayConvert_RGB16UtoRGBA16U({written, r.height, r.width, rowBytes}, 65535,
                                    {memory, r.height, r.width, rowBytes});
  }

  // Translates a rectangle of the image into one of the plane. In 4:2:0, {10, 6, 101, 51} becomes
  // {5, 3, 51, 26} for the second plane: sizes round up so that an odd last column or row keeps
  // its chroma. 4:2:2 halves only the horizontal values, and 4:4:4 none.
  IRect ofPlane(IRect r, size_t plane) const {
    if (plane == 0) return r;
    if (!format_is_ycc_444(source)) r = {r.x / 2, r.y, (r.width + 1) / 2, r.height};
    if (format_is_ycc_420(source)) r = {r.x, r.y / 2, r.width, (r.height + 1) / 2};
    return r;
  }

  // Through memory that holds one tile, since a provider is only ever asked for whole ones.
  void copyTiles(uint8_t* base, uint64_t rowBytes, const IRect& rect) const {
    // After ask() the buffer holds widened pixels, so strides and offsets must be those of the
    // wide format.
    const PixelFormat held = widens() ? requested : source;
    const size_t pixel = format_bytes_per_pixel(held);
    std::vector<uint8_t> memory;
    for (const IRect& tile : tiles) {
      const IRect part = intersection(tile, rect);
      if (part == IRectNull || !part.width || !part.height) continue;
      const uint64_t tileRow = format_bytes_per_row(held, tile.width);
      // The buffer only grows, so tiles of varying size share one allocation once the largest has
      // come.
      memory.resize(std::max(memory.size(), tileRow * tile.height));
      ask(memory.data(), 0, tileRow, tile);
      // For the tile {512, 0, 512, 512} and the wanted {600, 100, 200, 50}, reading starts 100
      // rows down and 88 pixels in, and writing starts at the surface's first pixel.
      const uint8_t* from = memory.data() + (part.y - tile.y) * tileRow + (part.x - tile.x) * pixel;
      uint8_t* to = base + (part.y - rect.y) * rowBytes + (part.x - rect.x) * pixel;
      // Rows are copied one by one because the tile and the surface have different strides.
      for (uint64_t y = 0; y < part.height; y++) std::memcpy(to + y * rowBytes, from + y * tileRow, part.width * pixel);
    }
  }

  bool operator()(const Ref<Plexa>& surface, const IRect& rect) const {
    try {
      // Tiles are only listed for images of one plane, so copyTiles needs no plane number.
      return SurfaceApplyPlaneBlock(surface, [&](uint8_t* base, size_t plane, uint64_t, uint64_t, uint64_t rowBytes) {
               if (tiles.empty())
                 ask(base, plane, rowBytes, ofPlane(rect, plane));
               else
                 copyTiles(base, rowBytes, rect);
             }) == kPlexaSuccess;
    } catch (const std::exception& e) {
      vl_logger_render().log(BWLog::Error, "An image provider failed: %{public}s", e.what());
    } catch (...) {
      vl_logger_render().log(BWLog::Error, "An image provider failed.");
    }
    // The render goes on without the pixels; the next one asks again.
    ClearSurface(surface);
    // The surface must lose its identity, or the cache would offer the cleared pixels as the
    // image's content.
    ForgetSurfaceContent(surface);
    return true;
  }
};

// A digest names the content itself, so equal images share surfaces whatever their queue or frame.
// Otherwise the queue's address stands in, with the frame unless that is 0.
std::string makeCacheID(ImageLeafContentDigest digest, const Queue& queue, uint64_t frame) {
  if (digest) return bwFormat("ProvAssembled %llu", digest);
  const void* address = queue.get();
  return frame ? bwFormat("ProvAssembled %p frame %llu", address, frame) : bwFormat("ProvAssembled %p", address);
}

}  // namespace

// The base class gets the requested format, which the texture has; the provider's own format is
// kept separately for filling and hashing.
ProviderNode::ProviderNode(ImageIndex image, ImageLeafContentDigest digest, std::string name, ProviderBlock provider,
                           Queue fillQueue, ISize size, TileGrid grid, PixelFormat source, PixelFormat requested,
                           const SourceModes& modes, bool sharesFrames)
    : LeafNode(image, digest, requested, size, modes),
      Tileable(std::move(grid), size),
      name_(std::move(name)),
      provider_(std::move(provider)),
      fillQueue_(std::move(fillQueue)),
      sourceFormat_(source),
      sharesFrames_(sharesFrames) {
  if (sharesFrames_) updateCacheIdentity(makeCacheID(contentDigest_, fillQueue_, 0));
}

// The digest and the queue have to be stored before the identity is made from them. Size, tiles
// and formats stay as they were.
void ProviderNode::set_provider(ImageIndex image, ImageLeafContentDigest digest, ProviderBlock provider, Queue queue) {
  imageIndex_ = image;
  contentDigest_ = digest;
  provider_ = std::move(provider);
  fillQueue_ = std::move(queue);
  if (sharesFrames_) updateCacheIdentity(makeCacheID(contentDigest_, fillQueue_, 0));
}

void ProviderNode::release_resources() {
  provider_ = nullptr;
  fillQueue_ = nullptr;
  updateCacheIdentity({});
}

// The stored identity leaves out the frame, so one surface serves them all. If it is empty, as
// after release_resources, the identity is made anew with the frame.
std::string ProviderNode::cacheIdentity(uint64_t frame) const {
  return sharesFrames_ && !identity().empty() ? identity() : makeCacheID(contentDigest_, fillQueue_, frame);
}

bool ProviderNode::may_be_extended_range() const {
  // Premultiplied colours may be greater than their alpha: 0.8 at alpha 0.5 becomes 1.6 when
  // divided. Float formats can hold such values directly.
  return modes_.alpha == AlphaMode::Premultiplied || format_is_float(sourceFormat_);
}

uint32_t ProviderNode::surfaceFormat() const { return PixelFormatType_from_format(texture_.format); }

ISize ProviderNode::roiAlignment() const {
  if (surfaceFormat()) return {4, 4};
  // Regions follow the tiles within limits: a widest tile of 1000 gives 512, one of 8 gives 16.
  return {std::clamp<uint64_t>(widestTile(grid()), 16, 512), std::clamp<uint64_t>(tallestTile(grid()), 16, 512)};
}

// Chroma sizes round up, so an image of 101 x 51 has a chroma plane of 51 x 26. Without exactly
// two planes there is nothing to correct.
vec2 ProviderNode::chroma_scale_fix() const {
  if (plane_count() != 2) return {1, 1};
  return chroma_scale(sourceFormat_, size_, {(size_.width + 1) / 2, (size_.height + 1) / 2});
}

// `pixels` is written only when the cache runs the block, so a caller that starts it at 0 can tell
// a filled surface from a cached one.
SurfaceUse ProviderNode::surfaceOf(uint64_t frame, const IRect& rect, uint64_t& pixels) const {
  // Without a digest the content is this image's alone.
  const SurfaceContent content{.format = surfaceFormat(),
                               .rect = rect,
                               .identifier = cacheIdentity(frame),
                               .imageIndex = contentDigest_ ? 0 : imageIndex_};
  // The Filler has its own copy of the provider.
  Filler filler{provider_, sourceFormat_, texture_.format, {}};
  if (plane_count() == 1) {
    for (size_t row = 0; !grid().empty() && row < grid()[0].size(); row++)
      for (size_t column = 0; column < grid().size(); column++) filler.tiles.push_back(tileRect(column, row));
    // An image with fewer than two tiles counts as one whole tile, so a request for a part of it
    // still makes the provider draw all of it.
    if (filler.tiles.size() < 2) filler.tiles = {{0, 0, size_.width, size_.height}};
    // A request for exactly one tile needs no copy.
    if (std::find(filler.tiles.begin(), filler.tiles.end(), rect) != filler.tiles.end()) filler.tiles.clear();
  }
  // The block runs before the call returns.
  return GetSurfaceFromCacheAndFill(content, fillQueue_, [&pixels, rect, filler](const Ref<Plexa>& surface) {
    pixels = rect.width * rect.height;
    return filler(surface, rect);
  });
}

SurfaceUse ProviderNode::surfaceForROI(Context& context, const LXRect& r, Stats& stats) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "surface_for_roi_from_prov", 0,
                                   "[%g %g %g %g]", r.x, r.y, r.width, r.height);
  const auto start = std::chrono::steady_clock::now();
  const IRect rect = IRectFromLXRect(r);
  uint64_t pixels = 0;
  SurfaceUse surface = surfaceOf(context.frameNumber, rect, pixels);
  stats.seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  // Counts the pixels requested, even if they came from the cache; the count that surfaceOf
  // reports is not used here.
  stats.pixels += rect.width * rect.height;
  return surface;
}

SurfaceUse ProviderNode::tileSurface(size_t column, size_t row, uint64_t frame, uint64_t& pixels) const {
  // The rectangle is exactly one tile, so in a tiled image the provider writes straight into the
  // surface.
  return surfaceOf(frame, tileRect(column, row), pixels);
}

// With a digest, neither image nor frame matters. Without one, the image's index counts, and the
// frame too unless frames share their content.
void ProviderNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  if (contentDigest_) {
    hash.add(contentDigest_);
  } else {
    hash.add(imageIndex_);
    if (!sharesFrames_) hash.add(frame);
  }
  hash.add(sourceFormat_);
  add_modes_to_hash(hash);
}

void ProviderNode::print_for_graph_core(FILE* f, const NodeText& text) const {
  const char separator = text.compact ? ' ' : '\n';
  if (contentDigest_)
    fprintf(f, "provider content:%016llX", contentDigest_);
  else
    fprintf(f, "provider %d", imageIndex_);
  if (!name_.empty()) fprintf(f, ":%s", name_.substr(0, 63));
  fprintf(f, " %s%s %ldx%ld", texture_.srgb ? "s" : "", name_for_format(sourceFormat_), size_.width, size_.height);
  if (!grid().empty())
    fprintf(f, "%ctile=%s%zux%zu", separator, findHasVaryingTileSizes(grid()) ? "varying with max " : "",
            widestTile(grid()), tallestTile(grid()));
  // The first character of the words is dropped, as the separator takes its place.
  if (const std::string words = modes_.words(); !words.empty()) fprintf(f, "%c%s", separator, words.substr(1));
}

}  // namespace VL
