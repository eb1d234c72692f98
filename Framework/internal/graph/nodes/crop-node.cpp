#include "graph/nodes/crop-node.h"

#include <cmath>

#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

Ref<Node> CropNode::append_to_tree(Ref<Node> child, const LXRect& rect, bool allow_reorder) {
  if (LXRectIsInfinite(rect)) return child;
  if (!LXRectIntersectsRect(rect, child->extent())) return make<FillNode>();
  if (const auto* crop = object_cast<CropNode>(child.get()))
    return make<CropNode>(adopt_child(*crop), LXRectIntersection(crop->rect(), rect));
  if (const auto* clamp = object_cast<ClampNode>(child.get()); clamp && LXRectContainsRect(clamp->rect(), rect))
    return append_to_tree(adopt_child(*clamp), rect, false);
  // Cut the input of a transform that keeps rectangles and their size, not its output.
  if (const auto* affine = object_cast<AffineNode>(child.get()); allow_reorder && affine) {
    const Affine& m = affine->transform();
    const auto keepsLength = [](double x, double y) { return std::fabs(std::hypot(x, y) - 1) < 0.01; };
    if (m.isAxisAligned() && keepsLength(m.a, m.b) && keepsLength(m.c, m.d))
      return make<AffineNode>(append_to_tree(adopt_child(*affine), m.inverse().applyToRect(rect), false), m);
  }
  return make<CropNode>(std::move(child), rect);
}

bool CropNode::is_identity() const {
  const LXRect asked = roi();
  return !LXRectIsInfinite(asked) && LXRectContainsRect(LXRectInset(value_, -0.01, -0.01), asked);
}

Ref<Node> CropNode::convert_to_kernel_node(Context&) {
  // Distances from the edges, half a pixel out: the kernel fades the pixels that an edge cuts.
  const auto v = [](double x) { return static_cast<float>(x); };
  return color_kernel(_vl_crop, *this,
                      {make<Vector>(v(0.5 - value_.x), v(value_.x + value_.width + 0.5), v(0.5 - value_.y),
                                    v(value_.y + value_.height + 0.5))});
}

}  // namespace VL
