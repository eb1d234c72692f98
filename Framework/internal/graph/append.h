// How nodes are appended to a graph. Every node class has a static `append_to_tree`, which takes the child and returns
// the node to use in its place. That is a new node, the child itself if there is nothing to do, a node further down if
// two operations cancel each other, or the top of a rewritten graph.
#pragma once
#include "graph/node.h"

namespace VL {

// Returns the child of a node that is skipped. If others still read that node, the child now has several parents, and
// is marked so.
inline Ref<Node> adopt_child(const Node& skipped, int32_t i = 0) {
  Node* child = skipped.child(i);
  if (child && skipped.isMultiUse()) child->setMultiUse();
  return child;
}

// Whether a clamp on top repeats transparent pixels, as around a composite of which only some layers are requested. An
// operation that may make them visible must stay above such a clamp. Below it, the operation would only run inside the
// image.
inline bool repeats_clear_pixels(const Node& top) {
  for (const Node* node = &top; node->is_warp() && node->keeps_pixels(0) && node->child(0); node = node->child(0))
    if (LXRectIsInfinite(node->extent()) &&
        !LXRectContainsRect(node->child(0)->extent(), LXRectInset(node->extent_unclamped(), kSnap, kSnap)))
      return true;
  return false;
}

// Adds an operation on single pixels below transforms and clamps that only copy whole pixels, because it can be merged
// with others of its kind there. It can't go below nodes that interpolate, as they would interpolate other colours.
// `place` creates the operation's node over the given child.
template <class Place>
Ref<Node> append_below_warps(Ref<Node> child, bool allow_reorder, Place&& place) {
  Node* warp = nullptr;
  Node* target = child.get();
  while (allow_reorder && target->is_warp() && target->keeps_pixels(0) && !target->isMultiUse() && target->child(0)) {
    warp = target;
    target = target->child(0);
  }
  if (!warp) return place(std::move(child));
  warp->set_child(place(Ref<Node>(target)), 0);
  return child;
}

}  // namespace VL
