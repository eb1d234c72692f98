#include "graph/nodes/premultiply-node.h"

#include "core/hash.h"
#include "core/log.h"
#include "graph/append.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

Ref<Node> PremultiplyNode::append_to_tree(Ref<Node> child, int32_t power, bool allow_reorder) {
  if (power == 0) return child;
  return append_below_warps(std::move(child), allow_reorder, [&](Ref<Node> target) -> Ref<Node> {
    if (target->alpha_one()) return target;
    if (const auto* below = object_cast<PremultiplyNode>(target.get()); below && below->value_ + power == 0)
      return adopt_child(*below);
    // Between premultiplying and unpremultiplying, a clamp to alpha is a clamp to 1.
    if (allow_reorder && power == -1 && target->type() == Type::ClampToAlphaNode)
      if (const auto* below = object_cast<PremultiplyNode>(target->child(0)); below && below->value_ == 1)
        return make<ClampToZeroToOneNode>(adopt_child(*adopt_child(*target)));
    return make<PremultiplyNode>(std::move(target), power);
  });
}

std::string PremultiplyNode::short_name() const {
  return value_ == 1 ? "premul" : value_ == -1 ? "unpremul" : value_ == 0 ? "nopremul" : "badbremul";
}

void PremultiplyNode::add_to_kernel_hash(XXHashHelper& hash) const {
  if (value_ == 1) hash.addstr("builtin_premultiply");
  if (value_ == -1) hash.addstr("builtin_unpremultiply");
}

Ref<Node> PremultiplyNode::convert_to_kernel_node(Context&) {
  if (value_ == 1 || value_ == -1) return color_kernel(value_ == 1 ? _vl_premul : _vl_unpremul, *this);
  vl_logger_render().log(BWLog::Error, "Invalid premultiply power %d.", value_);
  return nullptr;
}

}  // namespace VL
