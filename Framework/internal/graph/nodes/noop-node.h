// Changes nothing: marks where a program ends and its result becomes an intermediate, and says why.
#pragma once
#include "graph/node.h"

namespace VL {

enum class NoopReason : int32_t {
  Intermediate = 0,
  FullIntermediate = 1,  // of the whole extent
  IntermediateUncached = 2,
  IntermediateCached = 3,
  Affine = 4,
  MultiUse = 5,
  SampleMode = 6,
  DisableMerging = 7,
};
const char* name_for_reason(NoopReason);

class NoopNode final : public NodeWithChild, InstanceCounted<Type::NoopNode> {
 public:
  static constexpr Type kType = Type::NoopNode;
  static Ref<Node> append_to_tree_and_unref(Ref<Node> child, NoopReason reason) {
    return make<NoopNode>(std::move(child), reason);
  }
  NoopNode(Ref<Node> child, NoopReason reason) : NodeWithChild(std::move(child)), reason_(reason) {}

  NoopReason reason() const { return reason_; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  std::string short_name() const override { return "noop"; }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  PixelFormat output_format() const override { return child_->output_format(); }
  Ref<Node> program_graph(Context&, NodeToNodeMap&, bool output) override;
  LXRectArray regions_of_child(const LXRect&, int32_t) const override;

 private:
  const NoopReason reason_;
};

}  // namespace VL
