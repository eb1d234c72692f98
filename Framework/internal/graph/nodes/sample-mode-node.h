// Makes whoever reads its child read it in one way.
#pragma once
#include <optional>

#include "core/geometry.h"
#include "core/modes.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/value-node.h"

namespace VL {

class SampleModeNode final : public ValueNode<Type::SampleModeNode, SampleMode> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, SampleMode);
  SampleModeNode(Ref<Node> child, SampleMode mode) : ValueNode(std::move(child), mode) {}

  SampleMode mode() const { return value_; }

  LXRect roi_of_child(const LXRect&, int32_t) const override;
  void add_to_kernel_hash(XXHashHelper&) const override;
  std::string short_name() const override { return name_for_sample_mode(value_); }
  void print_for_graph_short(FILE*) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent() const override;
  LXRect extent_unclamped() const override;
  bool is_warp() const override { return value_ == SampleMode::Nearest; }
  bool keeps_pixels(int32_t) const override { return true; }
  bool keeps_values() const override { return true; }
  bool alpha_one() const override { return false; }
  // Read between two pixels, it gives one of them.
  LXRect seamless() const override { return value_ == SampleMode::Nearest ? LXRectInfinite : child_->seamless(); }
  // A kernel that asks for all digits of a float keeps them, however it is read.
  PixelFormat output_format() const override {
    return child_->output_format() == kVLFormatRGBAf ? kVLFormatRGBAf : kVLFormatNil;
  }
  Ref<Node> convert_to_kernel_node(Context&) override;

  static const char* name_for_sample_mode(SampleMode);
};

// How the pixels lie of a picture that is sampled without interpolation. A composite isn't, whatever it is made of.
std::optional<Affine> placement_of_nearest(const Node*);
// For what is made of such a picture and doesn't tell any more, as it is stored: in its place, or as its pixels lay.
Ref<Node> sampled_nearest(Ref<Node>, const Affine& placement);
Ref<Node> nearest_where_stored(Ref<Node>, const Affine& placement);
// An intermediate that is read like the picture in it.
Ref<Node> stored_as_sampled(Ref<Node>, NoopReason, ImageIndex holder = 0);

}  // namespace VL
