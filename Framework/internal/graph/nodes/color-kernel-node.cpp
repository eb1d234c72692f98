#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/sample-mode-node.h"

namespace VL {

ColorKernelNode::ColorKernelNode(const Kernel& kernel, ObjectArray arguments, const LXRect& extent, RoiCallback roi,
                                 const KernelOutput& output)
    : ImageKernelNode(kernel, std::move(arguments), extent, std::move(roi), output),
      extentUnclamped_(clamped_part(*this)) {}

int32_t image_over_background(const Kernel& kernel) {
  const auto* blend = object_cast<ColorKernel>(&kernel);
  const uint32_t behavior = blend ? blend->blendBehavior() : 0;
  if (!(behavior & ColorKernel::kBackgroundIfForegroundEmpty) || (behavior & ColorKernel::kEmptyIfForegroundEmpty) ||
      kernel.preserves_alpha())
    return -1;
  constexpr int32_t kForeground = 0, kMask = 2;
  return kernel.num_image_arguments() == 2 ? kForeground : kernel.num_image_arguments() == 3 ? kMask : -1;
}

namespace {

bool is_empty_fill(const Ref<Object>& o) {
  const auto* fill = object_cast<FillNode>(o.get());
  return fill && LXRectIsEmpty(fill->extent());
}

// Returns the result of a blend that has an empty input; null if it must be computed.
Ref<Node> blend_shortcut(const Kernel& kernel, const ObjectArray& arguments) {
  const auto* blend = object_cast<ColorKernel>(&kernel);
  const uint32_t behavior = blend ? blend->blendBehavior() : 0;
  const auto node = [&](size_t i) { return Ref<Node>(static_cast<Node*>(arguments[i].get())); };
  const auto over = static_cast<size_t>(image_over_background(kernel));
  if (over < arguments.size() && is_empty_fill(arguments[over])) return node(1);
  if (!behavior || kernel.num_image_arguments() != 2 || arguments.size() < 2) return nullptr;
  const bool noForeground = is_empty_fill(arguments[0]), noBackground = is_empty_fill(arguments[1]);
  if (noForeground && (kernel.preserves_alpha() || (behavior & ColorKernel::kEmptyIfForegroundEmpty)))
    return make<FillNode>();
  if (noBackground && (behavior & ColorKernel::kEmptyIfBackgroundEmpty)) return make<FillNode>();
  if (noBackground && (behavior & ColorKernel::kForegroundIfBackgroundEmpty)) return node(0);
  return nullptr;
}

// The indices of the image arguments.
std::vector<size_t> image_arguments(const Kernel& kernel) {
  std::vector<size_t> indices;
  for (int32_t n = 0; n < kernel.num_image_arguments(); ++n)
    indices.push_back(static_cast<size_t>(kernel.index_of_nth_image_argument(n)));
  return indices;
}

// Returns the transform if all inputs, apart from fills, are moved by the same whole pixels. It can then be applied
// once, after the kernel. Images that lie anywhere on a sheet keep their own transforms: with a common part taken out,
// each group would need another program.
const AffineNode* common_affine(const ObjectArray& arguments, const std::vector<size_t>& images) {
  const AffineNode* first = nullptr;
  for (const size_t i : images) {
    const Object* input = arguments[i].get();
    if (input->type() == Type::FillNode) continue;
    if (input->type() != Type::AffineNode || !is_exact_affine(static_cast<const Node*>(input))) return nullptr;
    const auto* affine = object_cast<AffineNode>(input);
    if (first && first->transform() != affine->transform()) return nullptr;
    first = affine;
  }
  return first;
}

// Whether a transform or a drawing lies below operations on single pixels. Later steps may cancel those, as a curve
// cancels its inverse, and could then resample what lies below directly.
bool hides_what_is_seamless(const Node& node) {
  const Node* below = &node;
  while (below->child_count() == 1 && below->type() != Type::NoopNode && below->type() != Type::ColorKernelNode &&
         below->keeps_pixels(0))
    below = below->child(0);
  return !is_image_type(below->type()) && !LXRectIsNull(below->seamless());
}

// Wraps the only layer of a composite that shows in a region, so that it is treated like the whole composite: stored
// before it is resampled, and with its own edge kept apart from later crops. Otherwise the region would change pixels.
Ref<Node> as_whole_composite(Ref<Node> node) {
  const bool finished = LXRectIsNull(node->seamless()) && !hides_what_is_seamless(*node) &&
                        !is_sampled_nearest(node.get()) && !cuts_pixels(*node);
  if (finished || node->type() == Type::FillNode) return node;
  const LXRect extent = pixels_around(node->extent());
  return make<ColorKernelNode>(_vl_pass_thru, ObjectArray{std::move(node)}, extent);
}

// Undoes `as_whole_composite` for a layer that is composited with others after all. Otherwise parts of a sheet in which
// the lowest layers don't show would need other programs.
Ref<Object> unwrapped_layer(const Ref<Object>& argument) {
  const auto* kernel = object_cast<ColorKernelNode>(argument.get());
  return kernel && kernel->keeps_values() && !kernel->isMultiUse() ? Ref<Object>(kernel->child(0)) : argument;
}

}  // namespace

Ref<Node> ColorKernelNode::append_to_tree(const Kernel& kernel, ObjectArray arguments, const LXRect& extent,
                                          RoiCallback roi, bool allow_reorder, KernelOutput output) {
  if (Ref<Node> known = blend_shortcut(kernel, arguments))
    return output.composed ? as_whole_composite(std::move(known)) : known;
  const std::vector<size_t> images = image_arguments(kernel);
  const auto node = [&](ObjectArray a, const LXRect& e, bool opaque) -> Ref<Node> {
    if (images.size() > 1)
      for (const size_t i : images)
        if (i < a.size()) a[i] = unwrapped_layer(a[i]);
    return make<ColorKernelNode>(kernel, std::move(a), e, roi, KernelOutput{opaque, output.format});
  };
  // A kernel without image inputs has colours everywhere, so it is cropped. It has already drawn its edge pixels with
  // their partial coverage, so the crop keeps them whole.
  if (images.empty() && !LXRectIsInfinite(extent))
    return CropNode::append_to_tree(node(std::move(arguments), extent, output.alphaOne), pixels_around(extent), false);
  if (!allow_reorder || !kernel.position_invariant() || images.empty())
    return node(std::move(arguments), extent, output.alphaOne);

  if (images.size() == 1) {
    const Ref<Node> input = static_cast<Node*>(arguments[images[0]].get());
    const LXRect reach = input->extent();
    if (LXRectEqualToRect(extent, reach))
      return append_below_warps(input, !repeats_clear_pixels(*input), [&](Ref<Node> target) {
        const LXRect e = target->extent();
        const bool sunk = target != input;
        arguments[images[0]] = std::move(target);
        return node(std::move(arguments), e, !sunk && output.alphaOne);
      });
    Ref<Node> result = node(std::move(arguments), extent, output.alphaOne);
    return LXRectContainsRect(extent, reach) ? result : CropNode::append_to_tree(std::move(result), extent, false);
  }

  if (const AffineNode* affine = common_affine(arguments, images)) {
    const Affine m = affine->transform(), back = m.inverse();
    for (const size_t i : images)
      arguments[i] = AffineNode::append_to_tree(static_cast<Node*>(arguments[i].get()), back);
    return AffineNode::append_to_tree(node(std::move(arguments), back.applyToRect(extent), false), m);
  }
  return node(std::move(arguments), extent, output.alphaOne);
}

LXRect ColorKernelNode::roi_of_child(const LXRect& rect, int32_t i) const {
  const Node* c = child(i);
  if (!c) return rect;
  if (!child_type_is_image(i)) return is_image_type(c->type()) ? c->extent_unclamped() : LXRectInfinite;
  return roi_of_image_child(rect, i);
}

// Most kernels are nonlinear, so interpolating their inputs isn't the same as interpolating their output. Kernels
// without image inputs can be evaluated anywhere.
LXRect ColorKernelNode::seamless() const {
  for (int32_t i = 0; i < child_count(); ++i)
    if (child_type_is_image(i)) return LXRectNull;
  return LXRectInfinite;
}

bool ColorKernelNode::keeps_values() const { return kernel_.get() == &_vl_pass_thru; }

// If a region shows only one layer of a composite, that layer may be smaller than the composite. The rest is then
// transparent.
bool ColorKernelNode::alpha_one() const {
  const bool keeps = kernel_->preserves_alpha() && child(0) && child(0)->alpha_one();
  return alphaOne_ || (keeps && LXRectContainsRect(pixels_around(child(0)->extent()), extent_));
}
bool ColorKernelNode::output_is_luma() const {
  return format_is_r(format_) || (channels_of() && channels_of()->output_is_luma());
}

}  // namespace VL
