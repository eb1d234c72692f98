/*
 * Gives each sampler argument of a program the pixels that it reads. bind_sampler asks the program
 * which region of the input a pass needs, picks the sampler modes, and takes one of three ways: a
 * one-pixel surface for an empty region, bind_leaf for an image, or the intermediate that the
 * texture manager holds under the same key. That intermediate must have been added before, as
 * nothing is rendered here. Surfaces of images go to the caller's list, while intermediates stay
 * with the texture manager.
 */
#include "render/textures/sampler-binding.h"

#include "Lattix/Image.h"
#include "core/log.h"
#include "core/settings.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/source-failure.h"
#include "graph/nodes/sources/texture-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"
#include "kernel/kernel.h"
#include "render/textures/source-surface.h"
#include "render/textures/texture-manager.h"
#include "render/tiles/tile-task.h"
#include "values/bitmap.h"

namespace VL {
namespace {

bool bind_leaf(Context& context, LeafNode& leaf, const LXRect& region, const SamplerSlot& slot, bool chroma,
               TileTask& task, std::vector<SurfaceUse>& held) {
  if (const auto* texture = object_cast<TextureNode>(&leaf)) return context.bind_texture(texture->source(), slot);
  Tileable::Stats stats;
  TextureDescriptor texture = leaf.texture();
  SurfaceUse use;
  auto* image = object_cast<LXNode>(&leaf);
  // An image without a provider goes straight to bind_lximage below. One with a provider tries a
  // surface first and gets there only if that is empty. For other leaves an empty surface means
  // that nothing is bound.
  if (!image || LXImageGetImageProvider(image->image())) use = surface_of_source(context, leaf, region, stats);
  bool bound = false;
  if (use) {
    bound = context.bind_surface(use.surface().get(), chroma, texture, leaf.modes().cache, slot);
    // The list takes the surface even if binding failed, and only after the call above, which
    // still needs it.
    held.push_back(std::move(use));
  } else if (image) {
    bound = context.bind_lximage(image->lxImageForROI(region).get(), texture, slot);
  }
  task.incrementFillTimeForNode(leaf, stats.seconds);
  task.incrementFillPixelsForNode(leaf, stats.pixels);
  return bound;
}

}  // namespace

SamplerSlot slot_of_sampler(const ProgramNode& program, const TextureSampler& sampler, int32_t argument,
                            KernelArgumentType type, Drawn drawn) {
  // If only the centres of pixels are read, nearest sampling gives the same in less time. It also ignores infinite and
  // NaN neighbours, which spoil an interpolation even with a weight of 0.
  const bool centers = drawn == Drawn::IntoPixels && type == kArgument_sampler;
  // Both must hold: with a chroma argument or an application's matrices the sampler keeps its own
  // mode, whatever the program allows.
  const bool nearest = centers && program.child_can_sample_nearest(sampler.index);
  return {argument, nearest ? SampleMode::Nearest : sampler.sampleMode,
          type == kArgument_image_chroma ? EdgeMode::Clamp : sampler.edgeMode};
}

TextureDescriptor texture_of_plane(const TextureDescriptor& source, int32_t plane) {
  return format_is_ycc_biplanar(source.format) ? TextureDescriptor{format_of_plane_old(source.format, plane)} : source;
}

bool bind_sampler(Context& context, const parentROI& pass, const TextureSampler& sampler, int32_t argument,
                  KernelArgumentType type, TileTask& task, std::vector<SurfaceUse>& held, Drawn drawn) {
  Node* node = sampler.node.get();
  if (!node) return false;
  const auto& program = static_cast<const ProgramNode&>(*pass.node);
  const roiKeyVec keys = program.roiKeys_of_child(pass, sampler.index);
  // Without a key the region is null and thus empty, so the branch below returns before keys[0] is
  // used again.
  const LXRect region = keys.empty() || !keys[0].node ? LXRectNull : keys[0].node->roi(keys[0].roi);
  const SamplerSlot slot = slot_of_sampler(program, sampler, argument, type, drawn);
  if (LXRectIsEmpty(region) || VL_LIMIT_SAMPLERS()) {
    const Ref<Plexa>& nothing = empty_surface();
    return context.bind_surface(nothing.get(), 0, {format_from_PixelFormatType(PlexaGetPixelFormat(nothing))}, false,
                                slot);
  }
  if (is_image_type(node->type()))
    return bind_leaf(context, static_cast<LeafNode&>(*node), region, slot, type == kArgument_image_chroma, task, held);
  const Intermediate made = context.texture_manager().get_intermediate_for_node(keys[0]);
  if (!made) return false;
  const Texture texture = sampler.decodesSRGB ? context.texture_manager().decoding_texture(*made) : made->texture;
  return context.bind_intermediate(texture, slot);
}

Ref<Bitmap> pixels_for_texture(const Context& context, const Ref<LXImage>& image, PixelFormat format) {
  // The longer side counts: at a limit of 16384, an image of 20000 x 10 pixels is refused, before
  // its bytes are asked for.
  if (std::max<uint64_t>(image->width(), image->height()) > context.max_texture_size()) {
    vl_logger_render().log(BWLog::Error, "Cannot handle a (%lu x %lu) sized texture with the given %scontext!\n",
                           image->width(), image->height(), context.traits().adjective.value);
    return nullptr;
  }
  const auto bitmap = bitmap_from_client(image);
  return bitmap->pixels && bitmap->bytesPerPixel == format_bytes_per_pixel(format) ? bitmap : nullptr;
}

}  // namespace VL
