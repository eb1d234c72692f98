/*
 * Serves an application's texture to the graph as a leaf, without copying its pixels. The texture
 * and its digest are replaced together, because the hash relies on the digest instead of the
 * texture whenever there is one.
 */
#include "graph/nodes/sources/texture-node.h"

#include "core/hash.h"
#include "core/print.h"
#include "device/surface-cache.h"

namespace VL {

void ClientTexture::print(FILE* f) const {
  constexpr uint64_t k2D = 3553, kRectangle = 34037;
  if (is_gl())
    fprintf(f, "GLTexture %d%s", id.id, id.target == k2D ? "(2D)" : id.target == kRectangle ? "(RECT)" : "");
  else
    fprintf(f, "QRNTexture %p %s", static_cast<const void*>(object.get()), name_for_format(format));
}

// No format is requested: the texture is bound as it is.
TextureNode::TextureNode(ImageIndex image, ClientTexture texture, ImageLeafContentDigest digest, ISize size,
                         const SourceModes& modes)
    : LeafNode(image, digest, kVLFormatNil, kVLFormatNil, size, modes), texture_(std::move(texture)) {}

void TextureNode::set_texture(ClientTexture texture, ImageLeafContentDigest digest) {
  texture_ = std::move(texture);
  contentDigest_ = digest;
}

void TextureNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  if (contentDigest_) {
    hash.add(contentDigest_);
  } else {
    // Without a digest nothing tells whether the pixels changed, so the frame counts too: the same
    // texture hashes differently in frames 7 and 8.
    hash.add(texture_.id);
    hash.add(frame);
  }
  // This goes in even with a digest, since equal pixels give other values when their curve isn't
  // decoded.
  hash.add(uint32_t{texture_.asStored});
  add_modes_to_hash(hash);
}

void TextureNode::print_for_graph_core(FILE* f, const NodeText&) const {
  texture_.print(f);
  if (contentDigest_) fprintf(f, " content:%016llX", contentDigest_);
  fprintf(f, " %dx%d%s", size_.width, size_.height, modes_.words());
}

SurfaceUse TextureNode::surfaceForROI(Context&, const LXRect&, Tileable::Stats&) { return {}; }

}  // namespace VL
