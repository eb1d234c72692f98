#include "graph/nodes/fill-node.h"

#include "core/hash.h"
#include "core/print.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "image/argument-digest.h"
#include "render/context.h"

namespace VL {

void FillNode::add_args_to_hash(XXHashHelper& hash, uint64_t) const {
  if (color_) add_argument_to_digest(hash, color_.get(), false);
}

void FillNode::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "fill ");
  if (color_)
    color_->print(f, 0);
  else
    fprintf(f, "clear");
}

Ref<Node> FillNode::convert_to_kernel_node(Context& context) {
  Ref<Vector> color =
      color_ ? color_->vector_in_workingspace(context.workingColorSpace()) : make<Vector>(0.f, 0.f, 0.f, 0.f);
  return make<ColorKernelNode>(_vl_fill, ObjectArray{std::move(color)}, LXRectInfinite);
}

}  // namespace VL
