/*
 * Turns the pixels that an application's callback writes into surfaces. A request is served by a
 * view of the application's memory if possible, else by a part of a whole image that is kept, else
 * by a surface that the callback fills through the cache. Cached surfaces are found by an identity
 * made of the content digest, or else of the fill queue's address and, if frames aren't shared,
 * the frame. This identity is renewed with the provider and cleared on release.
 */
#include "graph/nodes/sources/provider-node.h"

#include <algorithm>

#include "Plexa/Keeping.h"
#include "core/hash.h"
#include "core/print.h"
#include "core/timer.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/provider-filler.h"
#include "graph/nodes/sources/source-failure.h"
#include "graph/nodes/sources/surface-node.h"
#include "surface/planes.h"

namespace VL {

// A digest names the content itself, so digest 7 gives "ProvAssembled 7" in any frame. Without
// one, frame 0 means that the frame doesn't count.
static std::string makeCacheID(ImageLeafContentDigest digest, const Queue& queue, uint64_t frame) {
  if (digest) return bwFormat("ProvAssembled %llu", digest);
  const void* address = queue.get();
  return frame ? bwFormat("ProvAssembled %p frame %llu", address, frame) : bwFormat("ProvAssembled %p", address);
}

ProviderNode::ProviderNode(ImageIndex image, ImageLeafContentDigest digest, const Provider& provider,
                           PixelFormat requested, const SourceModes& modes)
    : LeafNode(image, digest, provider.format, requested, provider.size, modes),
      Tileable(provider.grid, provider.size),
      provider_(provider) {
  if (provider_.sharesFrames) updateCacheIdentity(makeCacheID(contentDigest_, provider_.fillQueue, 0));
}

// size_, the grid and the texture's format stay as constructed, so a new provider has to agree
// with them. An older identity isn't used if the new provider doesn't share frames, as
// cacheIdentity checks that first.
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

uint32_t ProviderNode::surfaceFormat() const { return PixelFormatType_from_format(texture_.format); }

ISize ProviderNode::roiAlignment() const {
  if (surfaceFormat()) return {4, 4};
  // Tiles of 1000 x 8 pixels give 512 x 16.
  return {std::clamp<uint64_t>(grid().widestTile(), 16, 512), std::clamp<uint64_t>(grid().tallestTile(), 16, 512)};
}

vec2 ProviderNode::chroma_scale_fix() const {
  if (plane_count() != 2) return {1, 1};
  return chroma_scale(provider_.format, size_, {(size_.width + 1) / 2, (size_.height + 1) / 2});
}

// With a digest, imageIndex is 0, so that images with equal digests ask for the same content; the
// holder is still this image.
SurfaceContent ProviderNode::contentOf(uint64_t frame, const IRect& rect) const {
  // Without a digest the content is this image's alone.
  return {.format = surfaceFormat(),
          .rect = rect,
          .identifier = cacheIdentity(frame),
          .imageIndex = contentDigest_ ? 0 : imageIndex_,
          .holder = imageIndex_};
}

SurfaceUse ProviderNode::surfaceOf(uint64_t frame, const IRect& rect, uint64_t& pixels) const {
  // An image that can only be provided as a whole is kept for its other parts.
  const IRect all{0, 0, size_.width, size_.height};
  // The inner call asks for the whole image, so it doesn't recurse again. If it yields nothing,
  // the filler asks the provider itself.
  const SurfaceUse whole = is_made_whole() && rect != all ? surfaceOf(frame, all, pixels) : SurfaceUse();
  ProviderFiller filler{clientName(), provider_.write, provider_.format, texture_.format, {}};
  if (plane_count() == 1 && !lies_in_memory()) {
    // With 256 x 256 tiles, the request {200, 0, 100, 50} touches two of them; the provider writes
    // both whole, and their parts are copied.
    filler.tiles = is_one_tile() ? std::vector{all} : tilesIn(rect);
    // A request for exactly one tile needs no copy.
    if (std::ranges::find(filler.tiles, rect) != filler.tiles.end()) filler.tiles.clear();
  }
  return GetSurfaceFromClient(clientName(), contentOf(frame, rect), provider_.fillQueue,
                              [&](const Ref<Plexa>& surface) {
                                pixels = rect.width * rect.height;
                                if (!whole) return filler(surface, rect);
                                CopySurfacePart(whole.surface(), rect, surface, {0, 0, rect.width, rect.height});
                                // The part still serves this request, but if the cache no longer
                                // has the whole image as valid content, the part mustn't be found
                                // under its identity later.
                                if (!GetValidSurfaceFromCache(contentOf(frame, all), 1)) ForgetSurfaceContent(surface);
                                return true;
                              });
}

// Returns null also for three 16-bit channels, since surfaces need a fourth that the application's
// memory lacks.
Ref<Plexa> ProviderNode::view(const Context& context, const IRect& r) const {
  const PixelMemory& memory = provider_.memory;
  if (!memory.first || FormatConversion(provider_.format) != provider_.format) return nullptr;
  const uint8_t* first =
      memory.first + static_cast<uint64_t>(r.y) * memory.rowBytes + static_cast<uint64_t>(r.x) * memory.pixelBytes;
  const auto part =
      CreateSurfaceWrapped(r.width, r.height, surfaceFormat(), memory.rowBytes, const_cast<uint8_t*>(first));
  if (!part || !reads_in_place(context, part, provider_.format)) return nullptr;
  // What the callback captures may own the memory, so a copy of it stays with the view, even after
  // release_resources drops the node's own.
  PlexaKeep(part, std::make_shared<const ProviderBlock>(provider_.write));
  return part;
}

SurfaceUse ProviderNode::surfaceForROI(Context& context, const LXRect& r, Stats& stats) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "surface_for_roi_from_prov", 0,
                                   "[%g %g %g %g]", r.x, r.y, r.width, r.height);
  const IRect rect = IRectFromLXRect(r);
  if (Ref<Plexa> part = view(context, rect)) return SurfaceUse(std::move(part));
  uint64_t pixels = 0;
  SurfaceUse surface;
  if (const IRect all{0, 0, size_.width, size_.height}; is_made_whole())
    surface = in_place(context, surfaceOf(context.frameNumber, all, pixels), all, rect);
  // Also reached if the whole image exists but its part can't be read in place; surfaceOf then
  // copies the part from it.
  if (!surface) surface = surfaceOf(context.frameNumber, rect, pixels);
  stats.pixels += rect.width * rect.height;
  return surface;
}

SurfaceUse ProviderNode::tileSurface(const IRect& tile, uint64_t frame, uint64_t& pixels) const {
  SurfaceUse kept = kept_part(contentOf(frame, tile));
  // If a kept part serves, pixels is left untouched.
  return kept ? std::move(kept) : surfaceOf(frame, tile, pixels);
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
  fprintf(f, "provider");
  print_identity(f, contentDigest_, bwFormat(" %d", imageIndex_));
  if (!provider_.name.empty()) fprintf(f, ":%s", provider_.name.substr(0, 63));
  fprintf(f, " %s%s %ldx%ld", texture_.srgb ? "s" : "", name_for_format(provider_.format), size_.width, size_.height);
  if (grid().columns())
    fprintf(f, "%ctile=%s%zux%zu", separator, grid().findHasVaryingTileSizes() ? "varying with max " : "",
            grid().widestTile(), grid().tallestTile());
  // The first character of the words gives way to the separator.
  if (const std::string words = modes_.words(); !words.empty()) fprintf(f, "%c%s", separator, words.substr(1));
}

}  // namespace VL
