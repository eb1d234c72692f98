#include "graph/nodes/sample-mode-node.h"

#include "core/hash.h"
#include "core/print.h"
#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

Ref<Node> SampleModeNode::append_to_tree(Ref<Node> child, SampleMode mode) {
  if (child->type() == Type::FillNode) return child;
  // Goes below a transform that moves whole pixels. Nearest sampling doesn't go below one that rotates or mirrors,
  // since halfway between two pixels the other one would be taken.
  if (const auto* affine = object_cast<AffineNode>(child.get());
      is_exact_affine(affine) &&
      (mode != SampleMode::Nearest || (affine->transform().a == 1 && affine->transform().d == 1))) {
    const Affine m = affine->transform();
    return make<AffineNode>(append_to_tree(adopt_child(*child), mode), m);
  }
  // A child with the same mode needs no second node, unless it is shared. Then it may be rendered into an intermediate,
  // which would be read without the mode.
  if (const auto* below = object_cast<SampleModeNode>(child.get());
      below && below->value_ == mode && !below->isMultiUse())
    return child;
  return make<SampleModeNode>(std::move(child), mode);
}

const char* SampleModeNode::name_for_sample_mode(SampleMode mode) {
  switch (mode) {
    case SampleMode::Point: return "point";
    case SampleMode::Nearest: return "nearest";
    case SampleMode::Linear: return "linear";
  }
  return "unknown";
}

LXRect SampleModeNode::roi_of_child(const LXRect& r, int32_t) const {
  return value_ == SampleMode::Linear ? LXRectIntegral(LXRectInset(r, -0.499, -0.499)) : pixels_around(r);
}
LXRect SampleModeNode::extent() const { return pixels_around(child_->extent()); }
LXRect SampleModeNode::extent_unclamped() const { return pixels_around(child_->extent_unclamped()); }

void SampleModeNode::add_to_kernel_hash(XXHashHelper& hash) const {
  Node::add_to_kernel_hash(hash);
  hash.add(value_);
}

void SampleModeNode::print_for_graph_short(FILE* f) const { fprintf(f, "samplemode"); }
void SampleModeNode::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "samplemode %s", short_name()); }

Ref<Node> SampleModeNode::convert_to_kernel_node(Context&) {
  if (value_ != SampleMode::Nearest) return color_kernel(_vl_pass_thru, *this);
  return make<WarpKernelNode>(_vl_nearest, ObjectArray{child_}, extent(),
                              [](int32_t, const LXRect& r) { return pixels_around(r); });
}

// If the node changes or selects single pixels, returns the child that they come from, otherwise null. Such steps are
// moved below a sample mode, unless that is shared.
static const Node* source_of_pixels(const Node& node) {
  if (node.type() == Type::NoopNode) return nullptr;
  int32_t i = 0;
  if (const auto* color = object_cast<ColorKernelNode>(&node)) {
    const Kernel& kernel = color->kernel();
    if (!kernel.position_invariant() || kernel.num_image_arguments() != 1 || &kernel == &_vl_pass_thru) return nullptr;
    i = kernel.index_of_nth_image_argument(0);
  } else if (node.child_count() != 1) {
    return nullptr;
  }
  const bool picks = node.type() == Type::CropNode || node.type() == Type::ClampNode || is_exact_affine(&node);
  return picks || node.keeps_pixels(i) ? node.child(i) : nullptr;
}

bool is_sampled_nearest(const Node* node) {
  for (; node; node = source_of_pixels(*node)) {
    const auto* how = object_cast<SampleModeNode>(node);
    const auto* leaf = dynamic_cast<const LeafNode*>(node);
    if (how || leaf) return how ? how->mode() == SampleMode::Nearest : leaf->modes().nearest;
  }
  return false;
}

Ref<Node> sampled_nearest(Ref<Node> node) {
  return SampleModeNode::append_to_tree(std::move(node), SampleMode::Nearest);
}

Ref<Node> stored_as_sampled(Ref<Node> node, NoopReason reason, ImageIndex holder) {
  const bool nearest = is_sampled_nearest(node.get());
  const auto stored = make<NoopNode>(std::move(node), reason);
  stored->set_holder(holder);
  return nearest ? sampled_nearest(stored) : stored;
}

}  // namespace VL
