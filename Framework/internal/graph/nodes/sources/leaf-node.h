// The base of nodes that read pixels from a source: no children, a size, and how the pixels are read.
#pragma once
#include "core/modes.h"
#include "core/vec.h"
#include "graph/node.h"
#include "graph/nodes/sources/halvings.h"
#include "graph/nodes/sources/tileable.h"
#include "surface/pixel-memory.h"

namespace VL {

// How a source's pixels are read. Nodes and images print it as words, each with a blank before it.
struct SourceModes {
  AlphaMode alpha = AlphaMode::Premultiplied;
  EdgeMode edge = EdgeMode::Black;
  bool nearest = false;            // sampled without interpolation
  bool cache = false;              // the application's hint: each surface is made anew, outside the surface cache
  bool decodes = false;            // its texture can decode sRGB before it interpolates
  bool decodesUnderAlpha = false;  // its texture can also decode premultiplied sRGB colours

  bool is_straight() const {
    return alpha == AlphaMode::Unpremultiplied || alpha == AlphaMode::UnpremultipliedClearEdges;
  }
  std::string words() const;
};

// Prints the content's digest, or the other text if there is none.
void print_identity(FILE*, ImageLeafContentDigest, const std::string& otherwise);

class LeafNode : public Node {
 public:
  static constexpr TypeRole kRole = TypeRole::Leaf;
  bool has_program() const final { return false; }
  int32_t child_count() const final { return 0; }
  Node* child(int32_t) const final { return nullptr; }
  void set_child(Ref<Node>, int32_t) final {}
  bool child_type_is_image(int32_t) const final { return false; }

  LXRect extent() const final { return modes_.edge == EdgeMode::Black ? extent_unclamped() : LXRectInfinite; }
  LXRect extent_unclamped() const final;
  bool alpha_one() const override { return modes_.alpha == AlphaMode::Opaque; }
  bool has_transparent_border() const final { return modes_.edge == EdgeMode::Black && !modes_.is_straight(); }
  const SourceModes& modes() const { return modes_; }
  static LeafNode* below(Node&);  // the source below operations on single pixels; null if there is none
  // The reduction of a source that was decoded at a smaller size.
  const Halvings& halvings() const { return halvings_; }
  void set_halvings(const Halvings& h) { halvings_ = h; }
  bool output_is_packed() const { return format_is_packed(sourceFormat_); }
  bool output_is_rg() const final { return format_is_rg(sourceFormat_); }
  bool output_is_r() const final { return format_is_r(sourceFormat_); }
  bool output_is_luma() const final { return format_is_luminance(sourceFormat_) && alpha_one(); }
  bool may_be_extended_range() const override {
    return modes_.alpha == AlphaMode::Premultiplied || format_is_float(sourceFormat_);
  }
  int32_t output_depth() const override { return format_is_deep(sourceFormat_) ? 1 : -1; }
  ImageIndex imageIndex() const final { return imageIndex_; }
  TextureDescriptor* texture_bindable() final { return &texture_; }
  const TextureDescriptor& texture() const { return texture_; }

  // Whether repeating the edge of its planes repeats its edge pixels. Not with subsampled chroma and an odd size: the
  // last pixel's chroma is interpolated with its neighbour's.
  bool repeats_edge_pixels() const;
  // From the coordinates of the luma plane to those of the chroma plane; (1, 1) for sources in one plane.
  virtual vec2 chroma_scale_fix() const { return {1, 1}; }
  // Returns the pixels of a region that was recorded on the node; empty if no surface can be made.
  virtual SurfaceUse surfaceForROI(Context&, const LXRect&, Tileable::Stats&) = 0;
  virtual Texture client_texture() const { return {}; }  // if the source is a texture already
  // The application's memory that holds the pixels. A render may write to the same memory, see
  // render/textures/own-sources.h.
  virtual PixelMemory memory() const { return {}; }

  // Regions lie inside the source. One that takes most of it becomes all of it, so that few surfaces serve many
  // renders.
  LXRect find_matching_roi(const LXRect&) const final;
  void add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect&, const parentROI&) final;

 protected:
  LeafNode(ImageIndex, ImageLeafContentDigest, PixelFormat source, PixelFormat requested, ISize, const SourceModes&);
  virtual bool needs_whole_source() const { return false; }
  // Whether so little is missing of the source that all of it is used instead, if a texture may be so large.
  bool takes_nearly_all(const LXRect&, uint64_t maxSize) const;
  void add_modes_to_hash(XXHashHelper&) const;  // also adds the size, which the extent of a clamped source doesn't tell

  // Computes the result of chroma_scale_fix() for planes of these sizes.
  static vec2 chroma_scale(PixelFormat, ISize luma, ISize chroma);

  ImageIndex imageIndex_;
  ImageLeafContentDigest contentDigest_;
  const PixelFormat sourceFormat_;  // the format that the application gave; Nil for a texture, which is bound as it is
  TextureDescriptor texture_;       // the format in which the surfaces hold the pixels
  ISize size_;
  SourceModes modes_;

 private:
  Halvings halvings_;
};

// The part of a source that is read for a rectangle, if its edge pixels are repeated beyond it.
LXRect clamped_region(const LXRect&, const LXRect& source);

}  // namespace VL
