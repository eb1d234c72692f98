#include "graph/nodes/premultiply-node.h"

#include "core/hash.h"
#include "graph/append.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/srgb-node.h"

namespace VL {

Ref<Node> PremultiplyNode::append_to_tree(Ref<Node> child, Alpha alpha, bool allow_reorder) {
  return append_below_warps(std::move(child), allow_reorder, [&](Ref<Node> target) -> Ref<Node> {
    // An opaque image is transparent outside its edge. If a curve gave those pixels a colour, premultiplying must
    // remove it.
    if (target->alpha_one() &&
        (alpha == Alpha::Unpremultiply || LXRectIsInfinite(target->extent()) || target->clear_is_colorless()))
      return target;
    if (const auto* below = object_cast<PremultiplyNode>(target.get()); below && below->value_ == inverse(alpha))
      return adopt_child(*below);
    // Between premultiplying and unpremultiplying, a clamp to alpha is a clamp to 1.
    if (allow_reorder && alpha == Alpha::Unpremultiply && target->type() == Type::ClampToAlphaNode)
      if (const auto* below = object_cast<PremultiplyNode>(target->child(0));
          below && below->value_ == Alpha::Premultiply)
        return make<ClampToZeroToOneNode>(adopt_child(*adopt_child(*target)));
    return make<PremultiplyNode>(std::move(target), alpha);
  });
}

// Each colour must be multiplied by its own alpha before interpolation, not by an interpolated alpha.
LXRect PremultiplyNode::seamless() const {
  if (const LeafNode* source = SRGBNode::source_decoded_under_alpha(*this)) return source->seamless();
  return child_->alpha_one() ? child_->seamless() : LXRectNull;
}

void PremultiplyNode::add_to_kernel_hash(XXHashHelper& hash) const {
  hash.addstr(value_ == Alpha::Premultiply ? "builtin_premultiply" : "builtin_unpremultiply");
}

Ref<Node> PremultiplyNode::convert_to_kernel_node(Context&) {
  return color_kernel(value_ == Alpha::Premultiply ? _vl_premul : _vl_unpremul, *this);
}

}  // namespace VL
