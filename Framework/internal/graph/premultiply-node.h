// Multiplies colours by alpha, or divides them by it.
#pragma once
#include "graph/node.h"

namespace VL {

// Applies a power of alpha to the colours of its single child. The power is set by the constructor
// and stays fixed, so another power needs another node.
class PremultiplyNode final : public NodeWithChild, InstanceCounted<Type::PremultiplyNode> {
 public:
  static constexpr Type kType = Type::PremultiplyNode;
  // 1 premultiplies, -1 unpremultiplies.
  static Ref<Node> append_to_tree(Ref<Node> child, int32_t power, bool allow_reorder);
  PremultiplyNode(Ref<Node> child, int32_t power) : NodeWithChild(std::move(child)), power_(power) {}

  int32_t power() const { return power_; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  std::string short_name() const override;
  // Alpha to the power 0 is 1, so such a node leaves its child's colours as they are.
  bool is_identity() const override { return power_ == 0; }
  int32_t output_depth() const override { return deep_if_child_is(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

 private:
  const int32_t power_;
};

}  // namespace VL
