#include "graph/nodes/clamp-node.h"

#include <algorithm>
#include <cmath>

#include "core/sides.h"
#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/between-pixels.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/sources/texture-node.h"

namespace VL {

// Merges two consecutive clamps. If they don't overlap, only the inner one's edge pixels next to the outer one show.
static LXRect both(const LXRect& rect, const LXRect& inner) {
  const auto side = [](Side outer, Side inner) -> Side {
    const double pixel = std::min(1.0, inner.to - inner.from);
    if (outer.to <= inner.from) return {inner.from, inner.from + pixel};
    if (inner.to <= outer.from) return {inner.to - pixel, inner.to};
    return {std::max(outer.from, inner.from), std::min(outer.to, inner.to)};
  };
  return by_sides(side, rect, inner);
}

// Whether the node already repeats its edge pixels.
static bool is_clamped(Node& node) {
  if (!LXRectIsInfinite(node.extent())) return false;
  Node* mover = &node;
  while (is_exact_affine(mover)) mover = mover->child(0);
  const LeafNode* source = LeafNode::below(*mover);
  return !source || source->repeats_edge_pixels();
}

Ref<Node> ClampNode::append_to_tree(Ref<Node> child, const LXRect& rect) {
  if (child->type() == Type::FillNode) return child;
  if (is_clamped(*child) && LXRectContainsRect(rect, child->extent_unclamped())) return child;
  if (const auto* clamp = object_cast<ClampNode>(child.get()))
    return append_to_tree(adopt_child(*clamp), both(rect, clamp->rect()));
  if (is_exact_affine(child.get())) {
    const Affine m = static_cast<const AffineNode&>(*child).transform();
    return AffineNode::append_to_tree(append_to_tree(adopt_child(*child), m.inverse().applyToRect(rect)), m);
  }
  // Skip a crop that lies outside the clamp. A clamp that ends between pixels interpolates with the next one, so that
  // must lie within the crop, too.
  if (const auto* crop = object_cast<CropNode>(child.get());
      crop && LXRectContainsRect(crop->rect(), pixels_around(rect)))
    return append_to_tree(adopt_child(*crop), rect);
  auto node = make<ClampNode>(std::move(child), rect);
  // A clamp that ends between pixels repeats interpolated ones.
  if (!node->keeps_pixels(0) && !LXRectContainsRect(node->child(0)->seamless(), pixels_around(rect)))
    node->set_child(readable_between_pixels(Ref<Node>(node->child(0))), 0);
  return node;
}

// Outside the clamp, the two pixels at its nearer edge are read.
LXRect ClampNode::adjust_roi_for_clamp_rect(const LXRect& rect, const LXRect& clamp) {
  const auto side = [](Side read, Side clamp) -> Side {
    if (read.to <= clamp.from) return {clamp.from - 1, clamp.from + 1};
    if (clamp.to <= read.from) return {clamp.to - 1, clamp.to + 1};
    // A region that overlaps the clamp by less than a pixel becomes its first or last one.
    const auto rounded = [](double v) -> double { return static_cast<float>(v); };
    return {rounded(std::min(std::max(read.from, clamp.from), clamp.to - 1)),
            rounded(std::max(std::min(read.to, clamp.to), clamp.from + 1))};
  };
  return by_sides(side, rect, clamp);
}

Ref<Node> ClampToAlphaNode::append_to_tree(Ref<Node> child, bool allow_reorder) {
  return append_below_warps(std::move(child), allow_reorder, [](Ref<Node> target) -> Ref<Node> {
    // Applications may copy colours brighter than white from one OpenGL texture to another.
    const auto* texture = object_cast<TextureNode>(target.get());
    if (!target->may_be_extended_range() || (texture && texture->source().is_gl())) return target;
    return make<ClampToAlphaNode>(std::move(target));
  });
}

Ref<Node> ClampToZeroToOneNode::append_to_tree(Ref<Node> child, bool allow_reorder) {
  return append_below_warps(std::move(child), allow_reorder, [](Ref<Node> target) -> Ref<Node> {
    if (target->type() == kType) return target;
    return make<ClampToZeroToOneNode>(std::move(target));
  });
}

// The centres of the first and the last pixel along one axis. A clamp smaller than a pixel reads the one at its middle.
static std::pair<float, float> centres(double from, double to) {
  if (to - from >= 1 - kSnap) return {static_cast<float>(from + 0.5), static_cast<float>(to - 0.5)};
  const auto only = static_cast<float>(std::floor((from + to) / 2) + 0.5);
  return {only, only};
}

Ref<Node> ClampNode::convert_to_kernel_node(Context&) {
  const auto [left, right] = centres(LXRectGetMinX(value_), LXRectGetMaxX(value_));
  const auto [bottom, top] = centres(LXRectGetMinY(value_), LXRectGetMaxY(value_));
  ObjectArray arguments{make<Vector>(left, bottom, right, top), child_};
  return make<WarpKernelNode>(_vl_clamp_rect, std::move(arguments), LXRectInfinite,
                              [rect = value_](int32_t, const LXRect& r) { return adjust_roi_for_clamp_rect(r, rect); });
}
Ref<Node> ClampToAlphaNode::convert_to_kernel_node(Context&) { return color_kernel(_vl_clamp_to_alpha, *this); }
Ref<Node> ClampToZeroToOneNode::convert_to_kernel_node(Context&) {
  return color_kernel(_vl_clamp_to_zero_to_one, *this);
}

}  // namespace VL
