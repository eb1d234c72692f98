// Sets the mode in which its child is sampled.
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
  // With nearest sampling, a read at a fractional position returns a whole pixel.
  LXRect seamless() const override { return value_ == SampleMode::Nearest ? LXRectInfinite : child_->seamless(); }
  // Keeps full floats if a kernel asked for them.
  PixelFormat output_format() const override {
    return child_->output_format() == kVLFormatRGBAf ? kVLFormatRGBAf : kVLFormatNil;
  }
  Ref<Node> convert_to_kernel_node(Context&) override;

  static const char* name_for_sample_mode(SampleMode);
};

// If the node's pixels come from a source that is sampled without interpolation: the transform from the source's pixels
// to the node's. Empty for others, and for composites.
std::optional<Affine> placement_of_nearest(const Node*);
// Nearest sampling for nodes whose source is sampled without interpolation, since an intermediate would be
// interpolated. `sampled_nearest` returns a node in the same coordinates, `nearest_where_stored` one in those of the
// source's pixels.
Ref<Node> sampled_nearest(Ref<Node>, const Affine& placement);
Ref<Node> nearest_where_stored(Ref<Node>, const Affine& placement);
// Stores a node in an intermediate that is sampled like the node's source.
Ref<Node> stored_as_sampled(Ref<Node>, NoopReason, ImageIndex holder = 0);

}  // namespace VL
