#include "graph/nodes/reduction.h"

#include <algorithm>
#include <cmath>

#include "core/halvings-to.h"
#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/noop-node.h"

namespace VL {

static bool is_singular(const Affine& m) { return !(std::fabs(m.a * m.d - m.b * m.c) >= 1e-10); }

int32_t halvings_before(const Affine& m) {
  return is_singular(m) ? 0 : std::min(halvings_to(std::hypot(m.a, m.b)), halvings_to(std::hypot(m.c, m.d)));
}

bool reduces(const Affine& m) { return std::hypot(m.a, m.b) < 1 || std::hypot(m.c, m.d) < 1; }

// Whether reading the node directly averages all that an output pixel of the transform covers. If not, the node must be
// stored and reduced from there. Bilinear sampling of a source averages enough for a reduction without halvings. But if
// transforms or warps below have made the source smaller, its details are finer than the node's pixels. General kernels
// and processors compute pixels of their own, whose size counts as well. Without this, 61 % of the pixels change in a
// straightened photo at half size.
static bool gives_means(const Node& node, const Affine& m, bool halves) {
  // The smallest size of a source's pixel in output pixels. A bilinear sample averages nearly two of them in each
  // direction. Before a halving the limit is higher, since halving stored pixels is exact.
  const double kLeast = halves ? 0.99 : 0.55;
  const auto size = [](const Affine& a) {  // the scale in the direction that gets smallest
    return std::fabs(std::hypot(a.a + a.d, a.b - a.c) - std::hypot(a.a - a.d, a.b + a.c)) / 2;
  };
  Affine placement = m;
  double least = HUGE_VAL;
  bool mixes = false;
  for (const Node* below = &node; below->child_count() > 0 && below->type() != Type::NoopNode;
       below = below->child(0)) {
    const auto* affine = object_cast<AffineNode>(below);
    if (affine) placement = affine->transform() * placement;
    if (below->type() == Type::GeneralKernelNode || below->type() == Type::ProcessorNode)
      least = std::min(least, size(placement));
    mixes |= (affine && !is_exact_affine(affine)) || below->type() == Type::WarpKernelNode;
  }
  return !mixes || std::min(least, size(placement)) >= kLeast;
}

// Renders the node to an intermediate, before it is reduced. If the node is a clamp whose rectangle has whole pixels,
// only the image below it is stored, and the clamp repeats the pixels of that.
static Ref<Node> stored_to_reduce(Ref<Node> node) {
  const auto* clamp = object_cast<ClampNode>(node.get());
  if (!clamp || !clamp->keeps_pixels(0)) return NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::Affine);
  return make<ClampNode>(stored_to_reduce(adopt_child(*clamp)), clamp->rect());
}

Ref<Node> halved(Ref<Node> node, LXPoint origin, Affine& transform, LXRect& edge) {
  if (!reduces(transform) || is_singular(transform)) return node;
  int32_t x = halvings_to(std::hypot(transform.a, transform.b)), y = halvings_to(std::hypot(transform.c, transform.d));
  const bool halves = x > 0 || y > 0;
  const Affine first = halves ? Affine(x > 0 ? 0.5 : 1, 0, 0, y > 0 ? 0.5 : 1, 0, 0) : transform;
  if (!gives_means(*node, first, halves)) node = stored_to_reduce(std::move(node));
  for (; x > 0 || y > 0; --x, --y) {
    const double oddX = x > 0 ? std::fabs(std::fmod(origin.x, 2)) : 0,
                 oddY = y > 0 ? std::fabs(std::fmod(origin.y, 2)) : 0;
    const Affine half{x > 0 ? 0.5 : 1, 0, 0, y > 0 ? 0.5 : 1, oddX / 2, oddY / 2};
    origin = LXPointApplyAffineTransform(origin, half);
    node = make<AffineNode>(std::move(node), half);
    edge = half.applyToRect(edge);
    transform = half.inverse() * transform;
    node = NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::Affine);
  }
  return node;
}

}  // namespace VL
