/*
 * Picks an origin for each part of a program between warps, and rewrites nodes that carry
 * positions to match it. The constructor moves the origin only if a walk over the part finds no
 * kernel that forbids it. below() derives the coordinates under a warp from those above, and
 * seen() needs both, because a transform leads from one origin to the other.
 */
#include "graph/programs/coordinates.h"

#include "core/near-origin.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/programs/program-node.h"

namespace VL {

// Whether this part of the program can use shifted coordinates. Kernels that depend on positions can't, and
// applications' kernels may.
static bool may_count_from_anywhere(const ProgramNode& program, const Node& node, NodePath& path) {
  // The walk ends at an input or a transform. Under a transform, below() chooses an origin afresh,
  // so kernels there have no say here.
  if (program.input_at(path) >= 0 || node.type() == Type::AffineNode) return true;
  if (is_kernel_node(node.type())) {
    const auto* color = object_cast<ColorKernel>(&static_cast<const KernelNode&>(node).kernel());
    if (!color || !color->position_invariant() || color->uses_samplers()) return false;
  }
  for (int32_t i = 0; i < node.child_count(); ++i) {
    path.push_back(static_cast<char32_t>(i));
    const bool may = may_count_from_anywhere(program, *node.child(i), path);
    path.pop_back();
    if (!may) return false;
  }
  return true;
}

Coordinates::Coordinates(const ProgramNode& program, const LXRect& r, const Node& first, const NodePath& at)
    : region(r) {
  const LXPoint near = origin_near(r);
  NodePath path = at;
  if ((near.x != 0 || near.y != 0) && may_count_from_anywhere(program, first, path)) origin = near;
}

Coordinates Coordinates::below(const ProgramNode& program, const Node& warp, const NodePath& path) const {
  const Node& moved = *warp.child(0);
  if (warp.type() == Type::AffineNode) return {program, warp.roi_of_child(region, 0), moved, path};
  Coordinates same = *this;  // an application's warp needs unshifted coordinates
  if (is_kernel_node(warp.type())) same.region = moved.roi();
  return same;
}

Ref<Node> Coordinates::seen(Node& node, const Coordinates& below) const {
  const auto moved = [&](const LXRect& r) { return LXRectOffset(r, -origin.x, -origin.y); };
  // The product applies from left to right. With a scale of 2, a lower origin at x = 1000 and this
  // one at 2000, a shifted x of 3 becomes 1003, then 2006, then 6.
  if (const auto* affine = object_cast<AffineNode>(&node))
    return make<AffineNode>(Ref<Node>(node.child(0)), below.to_nodes() * affine->transform() * from_nodes());
  if (const auto* clamp = object_cast<ClampNode>(&node))
    return make<ClampNode>(Ref<Node>(node.child(0)), moved(clamp->rect()));
  if (const auto* crop = object_cast<CropNode>(&node))
    return make<CropNode>(Ref<Node>(node.child(0)), moved(crop->rect()), crop->spread());
  return Ref<Node>(&node);
}

}  // namespace VL
