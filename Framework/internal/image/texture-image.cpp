/*
 * Reads a texture of the application, either directly or through the surface behind it.
 * render_graph_core asks the context for access and tries the direct way first, then the surface;
 * if neither works, the context refuses and a plain FillNode takes the image's place.
 * restore_resources follows the same split and tells by the node's type which of the two was used.
 */
#include "image/texture-image.h"

#include "Basework/Dictionary.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "device/context.h"
#include "format/platform-format.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

TextureImage::TextureImage(ClientTexture texture, ImageLeafContentDigest digest, ISize size,
                           Ref<BWDictionary> properties, const SourceModes& modes)
    : RasterImage(digest, size, texture.format, modes, 0, std::move(properties)), texture_(std::move(texture)) {
  cpuRenderable_ = false;
  make_digests();
}

void TextureImage::add_args_to_hash(XXHashHelper& hash) const {
  RasterImage::add_args_to_hash(hash);
  if (texture_.is_gl()) hash.add(texture_.id.target);
  hash.add(uint32_t{texture_.decodes});
  hash.add(uint32_t{texture_.asStored});
}

void TextureImage::add_delivery_to_hash(XXHashHelper& hash) const {
  RasterImage::add_delivery_to_hash(hash);
  // 0 stands for a texture without a surface.
  hash.add(texture_.surface ? PlexaGetPixelFormat(texture_.surface) : 0);
}

void TextureImage::print_for_graph_core(FILE* f, const NodeText&) const {
  texture_.print(f);
  if (contentDigest_) fprintf(f, " content:%016llX", contentDigest_);
  fprintf(f, "%s", modes_.words());
}

Ref<Node> TextureImage::read_texture(Context& context, const RegionMap& regions) const {
  SourceModes modes = modes_;
  // OpenGL textures have no transparent edge.
  const bool seeThrough = !texture_.is_gl() && modes_.alpha != AlphaMode::Opaque && modes_.alpha != AlphaMode::Ignored;
  const bool crop = must_crop(context, regions, seeThrough, modes.edge);
  Ref<Node> node = make<TextureNode>(index(), texture_, contentDigest_, size_, modes);
  if (modes_.is_straight()) node = PremultiplyNode::append_to_tree(std::move(node), Alpha::Premultiply, true);
  if (modes_.alpha == AlphaMode::Ignored) node = SwizzleNode::append_to_tree(std::move(node), kSwizzle_rgb1, true);
  // The crop comes last: it makes the surroundings transparent, and setting alpha to 1 after it
  // would make them opaque.
  return crop ? CropNode::append_to_tree(std::move(node), extent(), true) : node;
}

Ref<Node> TextureImage::read_surface(Context& context, const RegionMap& regions) const {
  const PixelFormat format = format_from_Plexa(texture_.surface);
  return read_with(context, regions, format, [&](PixelFormat requested, const SourceModes& modes) -> Ref<Node> {
    // 0 stands for no content digest; restore_resources passes the same when it sets the surface
    // again.
    Ref<Node> node = make<SurfaceNode>(index(), texture_.surface, 0, requested, modes);
    const bool isCoded = texture_.decodes && !format_is_extended(format);  // extended formats already hold linear light
    // A texture that decodes does so while it is sampled. Its surface yields the encoded values,
    // so a node has to decode them.
    return isCoded ? SRGBNode::append_to_tree(std::move(node), Curve::Decode, true) : node;
  });
}

Ref<Node> TextureImage::render_graph_core(Context& context, const ImageToNodeMap&, const RegionMap& regions,
                                          int32_t) const {
  constexpr uint64_t kNoTexture = 0xDEADBEEF;  // a name that stands for no texture
  // This is tested first, so that the context isn't asked about a texture that doesn't exist.
  if (texture_.is_gl() && texture_.id.id == kNoTexture) return make<FillNode>();
  const Context::TextureAccess access = context.texture_access(texture_);
  if (access == Context::TextureAccess::Direct) return read_texture(context, regions);
  // A texture of another device is only reported here. Its surface, if it has one, can still be
  // read, so rendering goes on.
  if (access == Context::TextureAccess::OtherDevice)
    vl_logger_render().log(
        BWLog::Error,
        "Input Quarn texture was created with a device that does not match the current context device.\n");
  if (texture_.surface) return read_surface(context, regions);
  // Reached only without direct access and without a surface. The caller still gets a node, so the
  // rest of the graph can be built.
  context.refuse(bwFormat("Cannot render image (with an input %s texture) using a %s context.",
                          texture_.is_gl() ? "GL" : "Quarn", context.name()));
  return make<FillNode>();
}

bool TextureImage::restore_resources(Node& node) const {
  if (auto* own = object_cast<TextureNode>(&node)) {
    own->set_texture(texture_, contentDigest_);
    return true;
  }
  auto* behind = object_cast<SurfaceNode>(&node);
  if (behind && texture_.surface) behind->set_surface(index(), 0, texture_.surface);
  return behind;
}

}  // namespace VL
