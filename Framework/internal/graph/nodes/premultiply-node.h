// Multiplies colours by alpha, or divides them by it.
#pragma once
#include "graph/nodes/value-node.h"

namespace VL {

class PremultiplyNode final : public ValueNode<Type::PremultiplyNode, int32_t> {
 public:
  // 1 premultiplies, -1 unpremultiplies.
  static Ref<Node> append_to_tree(Ref<Node> child, int32_t power, bool allow_reorder);
  PremultiplyNode(Ref<Node> child, int32_t power) : ValueNode(std::move(child), power) {}

  int32_t power() const { return value_; }

  std::string short_name() const override;
  bool is_identity() const override { return value_ == 0; }
  int32_t output_depth() const override { return deep_if_child_is(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;
};

}  // namespace VL
