/*
 * Converts a fill's colour to the working space once, in the constructor, and takes its hash,
 * range test and kernel argument from that value.
 */
#include "graph/nodes/fill-node.h"

#include "core/hash.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

FillNode::FillNode(Ref<Color> color, const LXColorSpace* workingSpace) : color_(std::move(color)) {
  // Without a colour the value stays all zeros.
  if (!color_) return;
  const Ref<Vector> v = color_->vector_in_workingspace(workingSpace);
  value_ = {v->values[0], v->values[1], v->values[2], v->values[3]};
}

bool FillNode::may_be_extended_range() const {
  // The components are premultiplied, so the limit is alpha, not 1: 0.6 at alpha 0.5 stands for
  // 1.2.
  const auto [least, most] = std::minmax({value_.x, value_.y, value_.z});
  return color_ && (color_->isExtended() || least < 0 || most > value_.w);
}

void FillNode::add_args_to_hash(XXHashHelper& hash, uint64_t) const { hash.add(value_); }

void print_fill(FILE* f, const Color* color) {
  fprintf(f, "fill ");
  if (color)
    color->print(f, 0);
  else
    fprintf(f, "clear");
}
void FillNode::print_for_graph_core(FILE* f, const NodeText&) const { print_fill(f, color_.get()); }

Ref<Node> FillNode::convert_to_kernel_node(Context&) {
  Ref<Vector> color = make<Vector>(value_.x, value_.y, value_.z, value_.w);
  // The colour is the kernel's only argument; there is no input image.
  return make<ColorKernelNode>(_vl_fill, ObjectArray{std::move(color)}, LXRectInfinite);
}

}  // namespace VL
