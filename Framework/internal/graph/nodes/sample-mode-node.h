// Sets the mode in which its child is sampled.
#pragma once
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
  Ref<Node> convert_to_kernel_node(Context&) override;

  static const char* name_for_sample_mode(SampleMode);
};

inline bool is_nearest(const Node* node) {
  const auto* mode = object_cast<SampleModeNode>(node);
  return mode && mode->mode() == SampleMode::Nearest;
}

// Whether the node's pixels come from a source that is sampled without interpolation. False for composites.
bool is_sampled_nearest(const Node*);
// Nearest sampling for a node made from such a source, since an intermediate would be interpolated.
Ref<Node> sampled_nearest(Ref<Node>);
// Stores a node in an intermediate that is sampled like the node's source.
Ref<Node> stored_as_sampled(Ref<Node>, NoopReason, ImageIndex holder = 0);

}  // namespace VL
