// A node with one child that is wholly described by one value.
#pragma once
#include "core/hash.h"
#include "graph/node.h"

namespace VL {

template <Type N, class V>
class ValueNode : public NodeWithChild, InstanceCounted<N> {
  static_assert(role_of(N) == TypeRole::Node, "The table of types must call this a node.");

 public:
  static constexpr Type kType = N;
  Type type() const final { return N; }
  void add_args_to_hash(XXHashHelper& hash, uint64_t) const override { hash.add(value_); }
  Ref<Node> convert_to_kernel_node(Context&) override = 0;

 protected:
  ValueNode(Ref<Node> child, const V& value) : NodeWithChild(std::move(child)), value_(value) {}

  V value_;
};

}  // namespace VL
