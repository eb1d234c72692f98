// The sRGB transfer curve. The render driver drops the node where a texture does the same.
#pragma once
#include "graph/node.h"

namespace VL {

class SRGBNode final : public NodeWithChild, InstanceCounted<Type::SRGBNode> {
 public:
  static constexpr Type kType = Type::SRGBNode;
  // 1 encodes linear values, -1 decodes, 0 changes nothing.
  static Ref<Node> append_to_tree(Ref<Node> child, int32_t direction, bool allow_reorder);
  SRGBNode(Ref<Node> child, int32_t direction) : NodeWithChild(std::move(child)), direction_(direction) {}

  int32_t direction() const { return direction_; }
  void set_direction(int32_t d) { direction_ = d; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  std::string short_name() const override { return name_for_direction(direction_); }
  bool is_identity() const override { return direction_ == 0; }
  int32_t output_depth() const override { return is_identity() ? child_->output_depth() : deep_if_child_is(); }
  int32_t code_complexity() const override { return 2; }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

  static const char* name_for_direction(int32_t);

 private:
  int32_t direction_;
};

}  // namespace VL
