// The sRGB transfer curve. The render driver drops the node where a texture does the same.
#pragma once
#include "graph/nodes/value-node.h"

namespace VL {

class SRGBNode final : public ValueNode<Type::SRGBNode, int32_t> {
 public:
  // 1 encodes linear values, -1 decodes, 0 changes nothing.
  static Ref<Node> append_to_tree(Ref<Node> child, int32_t direction, bool allow_reorder);
  SRGBNode(Ref<Node> child, int32_t direction) : ValueNode(std::move(child), direction) {}

  int32_t direction() const { return value_; }
  void set_direction(int32_t d) { value_ = d; }

  std::string short_name() const override { return name_for_direction(value_); }
  bool is_identity() const override { return value_ == 0; }
  int32_t output_depth() const override { return is_identity() ? child_->output_depth() : deep_if_child_is(); }
  int32_t code_complexity() const override { return 2; }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

  static const char* name_for_direction(int32_t);
};

}  // namespace VL
