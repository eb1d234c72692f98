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
}

void TextureImage::add_delivery_to_hash(XXHashHelper& hash) const {
  RasterImage::add_delivery_to_hash(hash);
  hash.add(texture_.surface ? PlexaGetPixelFormat(texture_.surface) : 0);
}

void TextureImage::print_for_graph_core(FILE* f) const {
  texture_.print(f);
  if (contentDigest_) fprintf(f, " content:%016llX", contentDigest_);
  fprintf(f, "%s", modes_.words());
}

Ref<Node> TextureImage::leaf(Context& context, EdgeMode edge) const {
  SourceModes modes = modes_;
  const Context::TextureAccess access = context.texture_access(texture_);
  if (access == Context::TextureAccess::Direct) {
    modes.edge = texture_.is_gl() ? EdgeMode::Clamp : edge;
    return make<TextureNode>(index(), texture_, contentDigest_, size_, modes);
  }
  if (access == Context::TextureAccess::OtherDevice)
    vl_logger_render().log(
        BWLog::Error,
        "Input Quarn texture was created with a device that does not match the current context device.\n");
  if (texture_.surface)
    return make<SurfaceNode>(index(), texture_.surface, 0, format_from_Plexa(texture_.surface), modes);
  context.refuse(bwFormat("Cannot render image (with an input %s texture) using a %s context.",
                          texture_.is_gl() ? "GL" : "Quarn", context.name()));
  return nullptr;
}

Ref<Node> TextureImage::render_graph_core(Context& context, const ImageToNodeMap&, const RegionMap& regions,
                                          int32_t) const {
  constexpr uint64_t kNoTexture = 0xDEADBEEF;  // a name that stands for none
  if (texture_.is_gl() && texture_.id.id == kNoTexture) return make<FillNode>();
  EdgeMode edge = modes_.edge;
  const bool seeThrough = modes_.alpha != AlphaMode::Opaque && modes_.alpha != AlphaMode::Ignored;
  // OpenGL textures have no transparent edge.
  const bool crop = must_crop(context, regions, seeThrough, edge) || (texture_.is_gl() && edge == EdgeMode::Black);
  Ref<Node> node = leaf(context, edge);
  if (!node) return make<FillNode>();
  if (modes_.alpha == AlphaMode::Unpremultiplied || modes_.alpha == AlphaMode::UnpremultipliedClearEdges)
    node = PremultiplyNode::append_to_tree(std::move(node), Alpha::Premultiply, true);
  if (modes_.alpha == AlphaMode::Ignored) node = SwizzleNode::append_to_tree(std::move(node), kSwizzle_rgb1, true);
  return crop ? CropNode::append_to_tree(std::move(node), extent(), true) : node;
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
