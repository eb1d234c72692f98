// Reads an application's texture in place. A texture is always bound whole.
#pragma once
#include "Plexa/Plexa.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

// A texture that belongs to an application: of the GPU interface, or an OpenGL name that the application keeps valid.
struct ClientTexture {
  Texture id;            // the object's address, or the name and its target
  Ref<BWObject> object;  // none for OpenGL
  PixelFormat format = kVLFormatNil;
  Ref<Plexa> surface;     // the same pixels, for contexts that can't read the texture; may be null
  PixelMemory memory;     // none for OpenGL
  bool decodes = false;   // reading the texture decodes its sRGB curve
  bool asStored = false;  // OpenGL: an sRGB texture is read without decoding its curve

  bool is_gl() const { return !object; }
  void print(FILE*) const;
};

class TextureNode final : public LeafNode, InstanceCounted<Type::TextureNode> {
 public:
  static constexpr Type kType = Type::TextureNode;
  TextureNode(ImageIndex, ClientTexture, ImageLeafContentDigest, ISize, const SourceModes&);
  void set_texture(ClientTexture, ImageLeafContentDigest);

  const ClientTexture& source() const { return texture_; }
  Texture client_texture() const override { return texture_.id; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t frame) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  // The format of OpenGL textures isn't known here.
  bool may_be_extended_range() const override {
    return texture_.format == kVLFormatNil || format_is_deep(texture_.format);
  }
  int32_t output_depth() const override {
    if (texture_.decodes) return 0;  // linear values don't fit 8 bits
    return format_is_deep(texture_.format) ? 1 : -1;
  }
  void release_resources() override { texture_ = {.format = texture_.format, .decodes = texture_.decodes}; }
  SurfaceUse surfaceForROI(Context&, const LXRect&, Tileable::Stats&) override;
  PixelMemory memory() const override { return texture_.memory; }

 protected:
  bool needs_whole_source() const override { return true; }

 private:
  ClientTexture texture_;
};

}  // namespace VL
