#include "graph/nodes/srgb-node.h"

#include "core/hash.h"
#include "core/log.h"
#include "graph/append.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

Ref<Node> SRGBNode::append_to_tree(Ref<Node> child, int32_t direction, bool allow_reorder) {
  if (direction == 0) return child;
  return append_below_warps(std::move(child), allow_reorder, [&](Ref<Node> target) -> Ref<Node> {
    if (const auto* fill = object_cast<FillNode>(target.get()); fill && fill->colorIsEmpty()) return target;
    if (const auto* below = object_cast<SRGBNode>(target.get()); below && below->value_ + direction == 0)
      return adopt_child(*below);
    return make<SRGBNode>(std::move(target), direction);
  });
}

const char* SRGBNode::name_for_direction(int32_t direction) {
  switch (direction) {
    case -1: return "srgb_to_linear";
    case 0: return "srgb_noop";
    case 1: return "linear_to_srgb";
    default: return "srgb_invalid";
  }
}

void SRGBNode::add_to_kernel_hash(XXHashHelper& hash) const { hash.addstr("builtin_" + short_name()); }

Ref<Node> SRGBNode::convert_to_kernel_node(Context&) {
  switch (value_) {
    case -1: return color_kernel(_vl_srgb_to_lin, *this);
    case 0: return color_kernel(_vl_srgb_noop, *this);
    case 1: return color_kernel(_vl_lin_to_srgb, *this);
    default: vl_logger_render().log(BWLog::Error, "Invalid srgb direction %d.", value_); return nullptr;
  }
}

}  // namespace VL
