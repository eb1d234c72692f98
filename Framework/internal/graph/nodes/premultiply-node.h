// Multiplies colours by alpha, or divides them by it.
#pragma once
#include "core/modes.h"
#include "graph/nodes/value-node.h"

namespace VL {

class PremultiplyNode final : public ValueNode<Type::PremultiplyNode, Alpha> {
 public:
  // The result needn't be a PremultiplyNode: an opaque child may come back as it is, and an
  // inverse operation below cancels out.
  static Ref<Node> append_to_tree(Ref<Node> child, Alpha, bool allow_reorder);
  PremultiplyNode(Ref<Node> child, Alpha a) : ValueNode(std::move(child), a) {}

  Alpha alpha() const { return value_; }

  std::string short_name() const override { return value_ == Alpha::Premultiply ? "premul" : "unpremul"; }
  LXRect seamless() const override;
  // Multiplying by an alpha of 0 removes any colour, whatever the child holds. Dividing gives no
  // such guarantee, so the child's answer counts.
  bool clear_is_colorless() const override { return multiplies() || child_->clear_is_colorless(); }
  int32_t output_depth() const override { return deep_if_child_is(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

 private:
  bool multiplies() const { return value_ == Alpha::Premultiply; }
};

}  // namespace VL
