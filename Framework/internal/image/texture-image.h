// Images over textures that applications own. Only a context of the texture's own kind can read them.
#pragma once
#include "graph/nodes/sources/texture-node.h"
#include "image/raster-image.h"

namespace VL {

// Puts a client's texture into the image graph as a raster image. The texture is fixed at
// construction and handed out by const reference. Separate overrides feed the two hashes, the
// graph printout, rendering and the restoring of resources, and rendering has one private reader
// for a texture and another for a surface.
class TextureImage final : public RasterImage, InstanceCounted<Type::TextureImage> {
 public:
  static constexpr Type kType = Type::TextureImage;
  TextureImage(ClientTexture, ImageLeafContentDigest, ISize, Ref<BWDictionary> properties, const SourceModes&);

  const ClientTexture& texture() const { return texture_; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&) const override;
  void add_delivery_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;
  bool restore_resources(Node&) const override;

 private:
  Ref<Node> read_texture(Context&, const RegionMap&) const;
  Ref<Node> read_surface(Context&, const RegionMap&) const;

  const ClientTexture texture_;
};

}  // namespace VL
