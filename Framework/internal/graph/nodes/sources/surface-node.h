// Reads an application's surface: in place if possible, otherwise from a copy of the part that is needed.
#pragma once
#include "Plexa/Plexa.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

// Whether parts of the surface can be read without a copy.
bool reads_in_place(const Context&, const Ref<Plexa>&, PixelFormat);

class SurfaceNode : public LeafNode, InstanceCounted<Type::SurfaceNode> {
 public:
  static constexpr Type kType = Type::SurfaceNode;
  SurfaceNode(ImageIndex, Ref<Plexa>, ImageLeafContentDigest, PixelFormat requested, const SourceModes&);
  void set_surface(ImageIndex, ImageLeafContentDigest, Ref<Plexa>);

  const Ref<Plexa>& surface() const { return surface_; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t frame) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  int32_t plane_count() const override;
  bool may_be_extended_range() const override { return format_is_float(sourceFormat_); }
  ISize roiAlignment() const override { return {4, 4}; }
  void release_resources() override { surface_ = nullptr; }
  vec2 chroma_scale_fix() const override;

  bool is_read_in_place(const Context& c) const { return reads_in_place(c, surface_, sourceFormat_); }
  // Whether at least the whole surface can be read without a copy, as with planar formats.
  bool is_read_whole_in_place(const Context&) const;
  SurfaceUse surfaceForROI(Context&, const LXRect&, Tileable::Stats&) override;
  PixelMemory memory() const override { return memory_of(surface_); }

 protected:
  ~SurfaceNode() override = default;

 private:
  Ref<Plexa> view(const LXRect&) const;
  bool copy(const LXRect&, const Ref<Plexa>& to) const;

  Ref<Plexa> surface_;
  const uint32_t code_;  // the surface's own pixel format
};

// The compression that the first character of a surface's format code stands for, such as "-lossy75"; or nothing.
std::string name_for_compression(uint32_t code);
std::string name_for_surface(const Ref<Plexa>&);  // with the seed of its content

}  // namespace VL
