// Makes whoever reads its child read it in one way.
#pragma once
#include "core/modes.h"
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

}  // namespace VL
