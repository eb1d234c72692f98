// How nodes are appended to a graph. Every node class has a static append_to_tree, which takes the child and answers
// the node to use in its place: a new one, the child itself when there is nothing to do, one further down when two
// operations cancel, or the top of a rewritten graph.
#pragma once
#include "graph/node.h"

namespace VL {

// The child of a node that is stepped over. When others still read that node, the child gets a second parent.
inline Ref<Node> adopt_child(const Node& skipped, int32_t i = 0) {
  Node* child = skipped.child(i);
  if (child && skipped.isMultiUse()) child->setMultiUse();
  return child;
}

// Whether a clamp on top repeats clear pixels around what it shows, as of a composite whose other pictures aren't asked
// for. An operation that may make them visible stays above it: below, it would end with the picture.
inline bool repeats_clear_pixels(const Node& top) {
  for (const Node* node = &top; node->is_warp() && node->keeps_pixels(0) && node->child(0); node = node->child(0))
    if (LXRectIsInfinite(node->extent()) &&
        !LXRectContainsRect(node->child(0)->extent(), LXRectInset(node->extent_unclamped(), kSnap, kSnap)))
      return true;
  return false;
}

// Operations on single pixels go below what only picks pixels for them, where they meet others of their kind. What
// mixes pixels is another matter: it would mix other colours. `place` makes the node over the child that it is given.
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
