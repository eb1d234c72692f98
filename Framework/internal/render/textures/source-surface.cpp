/*
 * Delivers a region of a source as one surface. If the source has a grid of several tiles, the
 * surface comes from the cache, and the tiles are copied into it unless the cache already had the
 * content. In other cases, and when assembling gives nothing, the leaf makes the surface itself.
 * Time and pixel counts are added to the caller's stats.
 */
#include "render/textures/source-surface.h"

#include "core/clock.h"
#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/provider-node.h"
#include "surface/planes.h"

namespace VL {
namespace {

// Copies a tile's pixels to their place in the assembled surface.
void place_tile(const Ref<Plexa>& tile, const IRect& tileRect, const Ref<Plexa>& to, const IRect& rect) {
  const LXRect shared = LXRectIntersection(LXRectFromIRect(tileRect), LXRectFromIRect(rect));
  if (LXRectIsEmpty(shared) || PlexaGetPixelFormat(tile) != PlexaGetPixelFormat(to)) return;
  const IRect part = IRectFromLXRect(shared);
  // Turns the shared part into coordinates within the tile or the whole. A tile from x = 256 to
  // 512 and a region from 300 to 700 share 212 columns, which begin at 44 in the tile and at 0 in
  // the region.
  const auto in = [&](const IRect& whole) {
    return IRect{part.x - whole.x, part.y - whole.y, part.width, part.height};
  };
  CopySurfacePart(tile, in(tileRect), to, in(rect));
}

SurfaceUse assemble_tiles(const Context& context, const Tileable& source, const LXRect& region, std::string identity,
                          Tileable::Stats& stats) {
  const IRect rect = IRectFromLXRect(region);
  if (SurfaceUse whole = source.surfaceOfNewTiles(context, rect, stats.pixels)) return whole;
  bool needsFill = false;
  SurfaceUse whole = GetSurfaceFromCache({.format = source.surfaceFormat(),
                                          .rect = rect,
                                          .identifier = std::move(identity),
                                          .contextIndex = context.index(),
                                          .contextLimit = context.memoryLimitMB << 20,
                                          .properties = {.allocateFromSuperbuffer = context.surfacePoolId}},
                                         {1, 1}, kSurfaceVolatilityInFlight, needsFill);
  if (!whole || !needsFill) return whole;
  for (const IRect& tile : source.tilesIn(rect)) {
    uint64_t pixels = 0;
    SurfaceUse made;
    try {
      made = source.tileSurface(tile, context.frameNumber, pixels);
    } catch (...) {
      // The cache already knows the surface by its identity, so a half-filled one must be
      // forgotten, or the next reader would take it as complete.
      ForgetSurfaceContent(whole.surface());
      throw;
    }
    if (!made) {
      ForgetSurfaceContent(whole.surface());
      return {};
    }
    place_tile(made.surface(), tile, whole.surface(), rect);
    stats.pixels += pixels;
  }
  return whole;
}

}  // namespace

SurfaceUse surface_of_source(Context& context, LeafNode& leaf, const LXRect& region, Tileable::Stats& stats) {
  // The destructor adds the time on every way out, exceptions included.
  struct Clock {
    double& seconds;
    const double start = now();
    ~Clock() { seconds += now() - start; }
  } const clock{stats.seconds};
  const Tileable* tiles = nullptr;
  if (leaf.type() == Type::ProviderNode) tiles = static_cast<const ProviderNode*>(&leaf);
  if (leaf.type() == Type::LXNode) tiles = static_cast<const LXNode*>(&leaf);
  const bool assemble = VL_ASSEMBLE_INPUT_TILES() && tiles && leaf.plane_count() == 1 && !leaf.modes().cache &&
                        tiles->surfaceFormat() && tiles->grid().hasSeveral();
  if (assemble) {
    // The identity of an LXNode is asked for with 0 in every frame, so its assembled surface can
    // be found again later.
    const uint64_t frame = leaf.type() == Type::ProviderNode ? context.frameNumber : 0;
    if (SurfaceUse whole = assemble_tiles(context, *tiles, region, tiles->cacheIdentity(frame), stats)) return whole;
  }
  return leaf.surfaceForROI(context, region, stats);
}

}  // namespace VL
