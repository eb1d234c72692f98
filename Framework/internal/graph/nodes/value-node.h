// A node with one child that is wholly described by one value.
#pragma once
#include "core/hash.h"
#include "graph/node.h"

namespace VL {

template <Type N, class V>
class ValueNode : public NodeWithChild, InstanceCounted<N> {
 public:
  static constexpr Type kType = N;
  Type type() const final { return N; }
  void add_args_to_hash(XXHashHelper& hash, uint64_t) const final { hash.add(value_); }

 protected:
  ValueNode(Ref<Node> child, const V& value) : NodeWithChild(std::move(child)), value_(value) {}

  V value_;
};

}  // namespace VL
