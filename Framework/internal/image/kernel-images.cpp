/*
 * Makes images from kernels and turns them into render nodes. Images among a `KernelImage`'s
 * arguments are its children, and `inputs_` leads from a child's number to its argument. A
 * `WarpKernelImage` keeps its one child apart and passes it as the last argument. For a render,
 * `append_node` or `render_graph_core` replaces images by nodes and colours by vectors, then
 * `as_promised` adds the output format and the crop. The region callback serves both the recipe
 * and the nodes, and `restore_resources` hands it to nodes of a cached graph again.
 */
#include "image/kernel-images.h"

#include <algorithm>

#include "core/hash.h"
#include "device/context.h"
#include "graph/nodes/between-pixels.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/swizzle-node.h"
#include "image/edge-pixels.h"
#include "image/image-to-node-map.h"
#include "kernel/processor-form.h"
#include "values/argument-digest.h"
#include "values/color.h"

namespace VL {

// Whether the kernel can run on the CPU. An application's kernel is judged by its signature, because it is compiled
// only when it is rendered.
static bool runs_on_processor(const Kernel& kernel) {
  return kernel.quarn_kernel() ? fits_processor(kernel) : kernel.software().function != nullptr;
}

// Gives the positions of the images, in order. For an image, a number and another image this is
// {0, 2}, so child 1 is argument 2.
static std::vector<size_t> image_arguments(const ObjectArray& arguments) {
  std::vector<size_t> inputs;
  for (size_t i = 0; i < arguments.size(); ++i)
    if (arguments[i] && is_any_TypeImage(arguments[i]->type())) inputs.push_back(i);
  return inputs;
}

static void add_kernel_to_hash(XXHashHelper& hash, const Kernel& kernel, const ObjectArray& arguments) {
  kernel.add_to_digest(hash);
  hash.add(static_cast<int32_t>(arguments.size()));
  for (const Ref<Object>& argument : arguments) add_argument_to_digest(hash, argument.get());
  hash.add(kernel.quarnConstantsDigest());
}

// `inputs_` is computed from `arguments_`, and `drawn_` and the first child's space need
// `inputs_`, so the members must stay declared in this order. The extent is rounded out to whole
// pixels only if there are inputs. Digests are left to the derived constructors, which may have
// more arguments to add.
KernelImage::KernelImage(const Kernel& kernel, ObjectArray arguments, const LXRect& extent, RoiCallback roi,
                         const KnownPixels& known)
    : kernel_(&kernel),
      arguments_(std::move(arguments)),
      inputs_(image_arguments(arguments_)),
      drawn_(inputs_.empty() ? extent : pixels_around(extent)),
      roi_(std::move(roi)),
      alphaOne_(known.alphaOne || format_forces_alpha_one(known.format)),
      format_(known.format),
      space_(like_first_child() ? child(0)->colorspace() : nullptr) {
  if (like_first_child()) headroom_ = child(0)->headroom();
  cpuRenderable_ = runs_on_processor(kernel);
  // A colour whose numbers depend on the working space ties the result to that space, even if no
  // child is tied to it.
  for (const Ref<Object>& argument : arguments_)
    if (const auto* color = object_cast<Color>(argument.get())) followsWorkingSpace_ |= !color->isSameInAllSpaces();
  for (int32_t i = 0; i < child_count(); ++i) {
    // The kernel counts all arguments, not only images, hence the way through `inputs_`.
    const bool guides = kernel.is_guide(static_cast<int32_t>(inputs_[static_cast<size_t>(i)]));
    stand_on(*child(i), guides ? Gives::Nothing : Gives::Colors);
    cpuRenderable_ &= child(i)->cpu_renderable();
  }
  be_described_like(child(0));
  if (!alphaOne_)
    coveredArea_ = covered_area_over_children(*this, drawn_,
                                              kernel.preserves_alpha() ? std::min(child_count(), 1) : child_count());
}

// In values encoded for an HDR space 1 is the peak, not white, so a headroom says nothing about them.
void KernelImage::end_colors_at(float headroom) {
  // Below 1, which includes 0 for unknown, what the children gave remains. With exactly 1,
  // `outshines` is false even above HDR sources.
  if (headroom >= 1) brightLight_.most = headroom_ = headroom;
}

Image* KernelImage::child(int32_t i) const {
  // The cast holds because `inputs_` lists only arguments of image types.
  return i >= 0 && i < child_count() ? static_cast<Image*>(arguments_[inputs_[static_cast<size_t>(i)]].get()) : nullptr;
}

bool KernelImage::child_type_is_image(int32_t i) const {
  return i >= 0 && i < child_count() && argument_type_of(i) != kArgument_sampler2D;
}

// A sampler may be read anywhere, whatever `rect` is, so the whole raster image is needed, or an
// infinite area of a computed one. Without a callback, a kernel reads its other inputs at the same
// place as it writes.
LXRect KernelImage::roi_of_child(const LXRect& rect, int32_t i) const {
  const Image* c = child(i);
  if (!c) return rect;
  if (!child_type_is_image(i)) return is_raster_TypeImage(c->type()) ? c->extent_unclamped() : LXRectInfinite;
  return roi_ ? roi_(i, rect) : rect;
}

void KernelImage::add_args_to_hash(XXHashHelper& hash) const {
  add_kernel_to_hash(hash, *kernel_, arguments_);
  hash.add(uint32_t{alphaOne_});
  hash.add(format_);
  hash.add(drawn_);
}

// Kernels with the same source text may have different attributes.
void KernelImage::add_delivery_to_hash(XXHashHelper& hash) const {
  const Kernel& k = *kernel_;
  for (const bool promise : {k.preserves_alpha(), k.preserves_range(), k.can_reduce_output_channels()})
    hash.add(uint32_t{promise});
  hash.add(k.outputSize());
  if (const auto* color = object_cast<ColorKernel>(&k)) hash.add(color->blendBehavior());
}

Ref<Image> with_full_alpha_at_most(Ref<Image> image) {
  // Taken before the call below, which moves `image` away.
  const LXRect extent = pixels_around(image->extent());  // alpha already has the coverage of the edge pixels
  return make<ColorKernelImage>(_vl_full_alpha_at_most, ObjectArray{std::move(image)}, extent,
                                [](int32_t, const LXRect& r) { return r; });
}

// Only a Quarn kernel without source text can be refused, and only if the context neither links
// precompiled kernels nor can run its software function. The callers then return an empty fill,
// and the context keeps the message.
bool kernel_needs_other_context(const Kernel& kernel, Context& context) {
  if (!kernel.quarn_kernel() || kernel.source() || context.traits().linksPrecompiled) return false;
  if (context.traits().runsNativeKernels && kernel.software().function) return false;
  context.refuse(
      bwFormat("Cannot render image (with Quarn kernel '%s') using an %s context.", kernel.name(), context.name()));
  return true;
}

// Colours become vectors; every other value stays as it is.
static Ref<Object> value_argument(const Ref<Object>& argument, const Context& context) {
  const auto* color = object_cast<Color>(argument.get());
  return color ? Ref<Object>(color->vector_in_workingspace(context.workingColorSpace().get())) : argument;
}

ObjectArray KernelImage::node_arguments(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions) const {
  ObjectArray result;
  result.reserve(arguments_.size());
  // Counts images only, by the same test as `image_arguments`, so it is the child's number. Null
  // arguments keep their place, as the kernel finds its arguments by position.
  int32_t i = 0;
  for (const Ref<Object>& argument : arguments_) {
    if (!argument || !is_any_TypeImage(argument->type()))
      result.push_back(value_argument(argument, context));
    else
      result.push_back(node_of_child(nodes, regions, i++));
  }
  return result;
}

// Formats with one or two channels get the missing ones from a swizzle, which also sets alpha to 1
// outside the extent. Therefore such a result is cropped even for a built-in kernel, unless the
// request stays within the extent. If the extent ends at 10.5, `shown` ends at 11: a request up to
// 11 needs no crop, one up to 12 does.
Ref<Node> as_promised(Ref<Node> node, const Kernel& kernel, PixelFormat format, const LXRect& extent,
                      const LXRect& asked) {
  const int32_t channels = format_component_count(format);
  const bool reduced = channels == 1 || channels == 2;
  if (reduced)
    node = SwizzleNode::append_to_tree(std::move(node), channels == 1 ? kSwizzle_r001 : kSwizzle_rg01, true,
                                       SwizzleUse::OutputFormat);
  const LXRect shown = LXRectIntegral(extent);
  const bool endsThere = (kernel.is_builtin() && !reduced) || LXRectContainsRect(shown, asked);
  return endsThere ? node : CropNode::append_to_tree(std::move(node), shown, false);
}

GeneralKernelImage::GeneralKernelImage(const Kernel& kernel, ObjectArray arguments, const LXRect& extent,
                                       RoiCallback roi, const KnownPixels& known,
                                       const GeneralKernelNode::Groups& groups)
    : KernelImage(kernel, std::move(arguments), extent, std::move(roi), known), groups_(groups) {
  // Properties come from the first child that isn't a sampler, not from child 0 as the base
  // constructor chose. If all are samplers, `child` returns null and nothing is inherited.
  int32_t picture = 0;
  while (picture < child_count() && !child_type_is_image(picture)) ++picture;
  be_described_like(child(picture));
  end_colors_at(known.headroom);
  make_digests();
}

void GeneralKernelImage::add_args_to_hash(XXHashHelper& hash) const {
  KernelImage::add_args_to_hash(hash);
  hash.add(groups_);
}

Ref<Node> GeneralKernelImage::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                                int32_t) const {
  if (kernel_needs_other_context(*kernel_, context)) return make<FillNode>();
  // Has entries only for arguments declared as images, so an index here may differ from the
  // child's number.
  std::vector<LXRect> extents;
  for (int32_t i = 0; i < child_count(); ++i)
    if (is_image_argument(argument_type_of(i))) extents.push_back(child(i)->extent());
  auto node = make<GeneralKernelNode>(*kernel_, node_arguments(context, nodes, regions), std::move(extents), drawn_,
                                      roi_, KernelOutput{alphaOne_, format_});
  node->groups = groups_;
  // A sampler reads a computed input from an intermediate, which is sampled like the input's source.
  for (int32_t i = 0; i < node->child_count(); ++i)
    if (const Node* input = node->child(i);
        node->child_is_ArgumentTypeSampler(i) && !is_image_type(input->type()) && is_sampled_nearest(input))
      node->set_child(sampled_nearest(Ref<Node>(node->child(i))), i);
  return as_promised(std::move(node), *kernel_, format_, drawn_, union_roi(regions));
}

// False for a node of another type, such as the crop or swizzle that `as_promised` may have put on
// top. The search then goes on below it, where the kernel's node is.
bool GeneralKernelImage::restore_resources(Node& node) const {
  auto* own = object_cast<GeneralKernelNode>(&node);
  if (own) own->set_roi_callback(roi_);
  return own;
}

WarpKernelImage::WarpKernelImage(Ref<Image> child, const Kernel& kernel, ObjectArray arguments, const LXRect& extent,
                                 RoiCallback roi)
    : ImageWithChild(std::move(child)),
      kernel_(&kernel),
      arguments_(std::move(arguments)),
      drawn_(pixels_around(extent)),
      roi_(std::move(roi)) {
  // The base constructor copied these values from the child. They are corrected here because the
  // kernel computes new pixels and may move them, so neither the child's picture nor its slanted
  // edge describes the result.
  cpuRenderable_ &= runs_on_processor(kernel);
  sourcePassthrough_ = false;
  coveredArea_ = covered_area_over(*child_, drawn_);
  picture_ = LXRectInfinite;
  slantsAtEdge_ = false;
  make_digests();
}

void WarpKernelImage::add_args_to_hash(XXHashHelper& hash) const {
  add_kernel_to_hash(hash, *kernel_, arguments_);
  hash.add(drawn_);
}

// Prepares a node for being read by a warp. How much the warp enlarges pixels isn't known. So the edge fades over one
// pixel of the input, or is sharp if the input is sampled without interpolation.
static Ref<Node> resampled_by_warp(Ref<Node> child, const LXRect& edge) {
  // Nothing has to fade in a fill, or where the border is transparent already.
  if (child->type() == Type::FillNode || child->has_transparent_border()) return child;
  child = within_edge(as_if_unshared(std::move(child)), edge);
  if (LXRectIsInfinite(edge)) return child;
  const bool sharp = is_sampled_nearest(child.get());
  return make<CropNode>(std::move(child), edge, sharp ? kSharp : PixelSpread());
}

Ref<Node> WarpKernelImage::append_node(Ref<Node> child, Context& context, const RegionMap& regions,
                                       int32_t useCount) const {
  if (kernel_needs_other_context(*kernel_, context)) return make<FillNode>();
  ObjectArray arguments;
  for (const Ref<Object>& argument : arguments_) arguments.push_back(value_argument(argument, context));
  // The child goes behind the other arguments, which is where the warp node gets its input.
  arguments.push_back(resampled_by_warp(std::move(child), child_->edge()));
  Ref<Node> node = make<WarpKernelNode>(*kernel_, std::move(arguments), drawn_, roi_);
  node = as_promised(std::move(node), *kernel_, kVLFormatNil, drawn_, union_roi(regions));
  // With several readers, a no-op on top marks the node as shared.
  return useCount < 2 ? node : NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::MultiUse);
}

bool WarpKernelImage::restore_resources(Node& node) const {
  auto* own = object_cast<WarpKernelNode>(&node);
  if (own) own->set_roi_callback(roi_);
  return own;
}

}  // namespace VL
