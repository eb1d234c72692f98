// Pixels that are computed by C++ code instead of a kernel: an application's, or the library's own.
#pragma once
#include "graph/nodes/processors/processor-node.h"
#include "image/image.h"

namespace VL {

class ProcessorImage final : public ImageWithChildren, InstanceCounted<Type::ProcessorImage> {
 public:
  static constexpr Type kType = Type::ProcessorImage;
  // The format kVLFormatAllowSRGB stands for any format, with sRGB textures allowed.
  ProcessorImage(std::vector<Ref<Image>> inputs, const LXRect& extent, Processor);

  Type type() const override { return kType; }
  LXRect roi_of_child(const LXRect& r, int32_t i) const override { return processor_.region_of(i, r); }
  LXRect region_of_child(const LXRect&, int32_t i) const override;  // may lie outside the input
  LXRect extent() const override { return extent_; }
  LXRect extent_unclamped() const override { return extent_; }
  bool alpha_one() const override { return processor_.alphaOne; }
  PixelFormat output_format() const override { return processor_.outputFormat; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;
  bool restore_resources(Node&) const override;
  void add_identity_to_hash(XXHashHelper&) const override;

 private:
  Processor processor_;
  const LXRect extent_;
};

}  // namespace VL
