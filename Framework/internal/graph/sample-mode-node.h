// Makes whoever reads its child read it in one way.
#pragma once
#include "core/modes.h"
#include "graph/node.h"

namespace VL {

// A marker over its child that holds nothing but a sample mode. The mode is fixed at construction
// and decides both the name in graph dumps and whether the node counts as a warp, so another mode
// needs another node.
class SampleModeNode final : public NodeWithChild, InstanceCounted<Type::SampleModeNode> {
 public:
  static constexpr Type kType = Type::SampleModeNode;
  static Ref<Node> append_to_tree(Ref<Node> child, SampleMode);
  SampleModeNode(Ref<Node> child, SampleMode mode) : NodeWithChild(std::move(child)), mode_(mode) {}

  SampleMode mode() const { return mode_; }

  Type type() const override { return kType; }
  LXRect roi_of_child(const LXRect&, int32_t) const override;
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  void add_to_kernel_hash(XXHashHelper&) const override;
  std::string short_name() const override { return name_for_sample_mode(mode_); }
  void print_for_graph_short(FILE*) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent() const override;
  LXRect extent_unclamped() const override;
  // Only nearest sampling counts as a warp; in the other modes the node reports none.
  bool is_warp() const override { return mode_ == SampleMode::Nearest; }
  // False whatever the child reports, so opacity is not passed up through this node.
  bool alpha_one() const override { return false; }
  Ref<Node> convert_to_kernel_node(Context&) override;

  static const char* name_for_sample_mode(SampleMode);

 private:
  const SampleMode mode_;
};

}  // namespace VL
