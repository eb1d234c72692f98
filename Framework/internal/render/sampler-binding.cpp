/*
 * Finds the pixels for a sampler argument and binds them on the context. A leaf offers a client
 * texture, a surface or an image, while other nodes are read from the intermediate that the
 * texture manager has for the key. Surfaces go into `held`, because dropping a use lets the cache
 * give the memory to other content while the device may still read it. Time and pixels spent on
 * filling are booked on the tile task.
 */
#include "render/sampler-binding.h"

#include "Lattix/Image.h"
#include "core/clock.h"
#include "core/log.h"
#include "core/settings.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/provider-node.h"
#include "graph/programs/texture-sampler.h"
#include "kernel/kernel.h"
#include "render/texture-manager.h"
#include "render/tile-task.h"
#include "surface/planes.h"
#include "values/bitmap.h"

namespace VL {
namespace {

// Copies a tile's pixels to their place in the assembled surface.
void place_tile(const Ref<Plexa>& tile, const IRect& tileRect, const Ref<Plexa>& to, const IRect& rect) {
  // Only the overlap is copied, at its offset within each surface. A tile over x 256 to 512 and a
  // rectangle over x 100 to 400 share 256 to 400: 144 columns, from x 0 in the tile to x 156 in
  // the target.
  const LXRect shared = LXRectIntersection(LXRectFromIRect(tileRect), LXRectFromIRect(rect));
  if (LXRectIsEmpty(shared) || PlexaGetPixelFormat(tile) != PlexaGetPixelFormat(to)) return;
  const IRect part = IRectFromLXRect(shared);
  const auto in = [&](const IRect& whole) {
    return IRect{part.x - whole.x, part.y - whole.y, part.width, part.height};
  };
  CopySurfacePart(tile, in(tileRect), to, in(rect));
}

// A source that comes in tiles, as one surface: readers of neighbouring regions share the tiles.
SurfaceUse assemble_tiles(const Context& context, const Tileable& source, const LXRect& region, std::string identity,
                          Tileable::Stats& stats) {
  const double start = now();
  const IRect rect = IRectFromLXRect(region);
  bool needsFill = false;
  SurfaceUse whole = GetSurfaceFromCache({.format = source.surfaceFormat(),
                                          .rect = rect,
                                          .identifier = std::move(identity),
                                          .contextIndex = context.index(),
                                          .properties = {.allocateFromSuperbuffer = context.surfacePoolId}},
                                         {1, 1}, kSurfaceVolatilityInFlight, needsFill);
  // Without `needsFill`, an earlier reader has already assembled this region under the same
  // identity.
  if (!whole || !needsFill) return whole;
  for (size_t column = 0; column < source.grid().size(); ++column)
    for (size_t row = 0; row < source.grid()[column].size(); ++row) {
      const IRect tile = source.tileRect(column, row);
      if (LXRectIsEmpty(LXRectIntersection(LXRectFromIRect(tile), region))) continue;
      uint64_t pixels = 0;
      SurfaceUse made;
      try {
        made = source.tileSurface(column, row, context.frameNumber, pixels);
      } catch (...) {
        // Some tiles may be in place already. Forgetting the content keeps later readers from
        // finding a partly filled surface under this identity.
        ForgetSurfaceContent(whole.surface());
        throw;
      }
      if (!made) {
        ForgetSurfaceContent(whole.surface());
        // An empty result sends `surface_of` on to the leaf's own `surfaceForROI`.
        return {};
      }
      place_tile(made.surface(), tile, whole.surface(), rect);
      stats.pixels += pixels;
    }
  stats.seconds += now() - start;
  return whole;
}

SurfaceUse surface_of(Context& context, LeafNode& leaf, const LXRect& region, Tileable::Stats& stats,
                      TextureDescriptor& texture) {
  const Tileable* tiles = nullptr;
  if (leaf.type() == Type::ProviderNode) tiles = static_cast<const ProviderNode*>(&leaf);
  if (leaf.type() == Type::LXNode) tiles = static_cast<const LXNode*>(&leaf);
  // Assembling is for sources with a single plane and more than one tile. The grid is a list of
  // columns, so 2 columns of 1 row make 2 tiles and qualify; the test for an empty grid must come
  // before `grid()[0]`.
  const bool assemble = VL_ASSEMBLE_INPUT_TILES() && tiles && leaf.plane_count() == 1 && !leaf.modes().cache &&
                        tiles->surfaceFormat() && !tiles->grid().empty() &&
                        tiles->grid().size() * tiles->grid()[0].size() > 1;
  if (assemble) {
    texture.assembled = 1;
    // A provider's content is cached per frame. Other tiled sources pass 0, so their identity
    // doesn't change with the frame number.
    const uint64_t frame = leaf.type() == Type::ProviderNode ? context.frameNumber : 0;
    if (SurfaceUse whole = assemble_tiles(context, *tiles, region, tiles->cacheIdentity(frame), stats)) return whole;
  }
  return leaf.surfaceForROI(context, region, stats);
}

bool bind_leaf(Context& context, LeafNode& leaf, const TextureSampler& sampler, const LXRect& region, int32_t argument,
               bool chroma, TileTask& task, std::vector<SurfaceUse>& held) {
  // A client's texture is bound as it is, without a surface to hold or fill statistics to book.
  if (const Texture texture = leaf.client_texture())
    return context.bind_texture(texture, sampler.sampleMode, sampler.edgeMode, argument);
  Tileable::Stats stats;
  TextureDescriptor texture = leaf.texture();
  SurfaceUse use;
  auto* image = object_cast<LXNode>(&leaf);
  // Images without a provider skip the surface and are bound as images below. An image whose
  // provider yields no surface ends up there too; other leaves then stay unbound.
  if (!image || LXImageGetImageProvider(image->image())) use = surface_of(context, leaf, region, stats, texture);
  bool bound = false;
  if (use) {
    const EdgeMode edge = chroma ? EdgeMode::Clamp : sampler.edgeMode;
    bound = context.bind_surface(use.surface().get(), texture, leaf.modes().cache, sampler.sampleMode, edge, argument,
                                 chroma);
    // The use moves to the caller even if binding failed, so nothing may touch `use` after this.
    held.push_back(std::move(use));
  } else if (image) {
    bound = context.bind_lximage(image->lxImageForROI(region).get(), texture, sampler.sampleMode, sampler.edgeMode,
                                 argument);
  }
  task.incrementFillTimeForNode(leaf, stats.seconds);
  task.incrementFillPixelsForNode(leaf, stats.pixels);
  return bound;
}

}  // namespace

bool bind_sampler(Context& context, const TextureSampler& sampler, const roiKey& key, int32_t argument,
                  KernelArgumentType type, TileTask& task, std::vector<SurfaceUse>& held) {
  Node* node = sampler.node.get();
  if (!node) return false;
  const LXRect region = key.node ? key.node->roi(key.roi) : LXRectNull;
  // A key without a node gives the null rectangle and lands here as well. The argument still gets
  // a surface, so a pass that reads nothing of this input doesn't fail for it.
  if (LXRectIsEmpty(region) || VL_LIMIT_SAMPLERS()) {
    const Ref<Plexa>& nothing = empty_surface();
    return context.bind_surface(nothing.get(), {format_from_PixelFormatType(PlexaGetPixelFormat(nothing))}, false,
                                sampler.sampleMode, sampler.edgeMode, argument, 0);
  }
  if (is_image_type(node->type()))
    return bind_leaf(context, static_cast<LeafNode&>(*node), sampler, region, argument, type == kArgument_image_chroma,
                     task, held);
  const Intermediate made = context.texture_manager().get_intermediate_for_node(key);
  if (!made) return false;
  // Where the sampler decodes sRGB, the texture manager supplies a decoding texture for the
  // intermediate in place of its plain one.
  const Texture texture = sampler.decodesSRGB ? context.texture_manager().decoding_texture(*made) : made->texture;
  return context.bind_intermediate(texture, sampler.sampleMode, sampler.edgeMode, argument);
}

Ref<Bitmap> pixels_for_texture(const Context& context, const Ref<LXImage>& image, PixelFormat format) {
  // The longer side decides: with a limit of 16384, an image of 20000 x 100 is refused although it
  // has few pixels.
  if (std::max<uint64_t>(image->width(), image->height()) > context.max_texture_size()) {
    vl_logger_render().log(BWLog::Error, "Cannot handle a (%lu x %lu) sized texture with the given %scontext!\n",
                           image->width(), image->height(), context.traits().adjective.value);
    return nullptr;
  }
  const auto bitmap = make<Bitmap>(image);
  // A pixel size other than the format's gives null, since the bytes would be read with the wrong
  // stride between pixels.
  return bitmap->pixels && bitmap->bytesPerPixel == format_bytes_per_pixel(format) ? bitmap : nullptr;
}

}  // namespace VL
