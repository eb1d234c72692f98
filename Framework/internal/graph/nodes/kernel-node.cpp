/*
 * Implements the nodes that run a kernel on a list of arguments. Some arguments are nodes
 * themselves: inputs_ holds their positions, and children are numbered by it, so a child's number
 * and its argument's number can differ. The base class handles children, hashes and printing; the
 * colour, warp and general kinds add what their output format, alpha and regions of interest need.
 * Two hashes are kept apart, one for the program and one that also covers the values of the
 * arguments.
 */
#include "graph/nodes/kernel-node.h"

#include <algorithm>

#include "Basework/Data.h"
#include "Basework/Dictionary.h"
#include "Basework/Number.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "values/argument-digest.h"
#include "values/buffer.h"

namespace VL {

// The indices of the arguments that are nodes.
static std::vector<int32_t> node_arguments(const ObjectArray& arguments) {
  std::vector<int32_t> inputs;
  // Null arguments are skipped. Positions are stored instead of pointers, so they remain right
  // when set_child replaces a node.
  for (size_t i = 0; i < arguments.size(); ++i)
    if (arguments[i] && is_any_TypeNode(arguments[i]->type())) inputs.push_back(static_cast<int32_t>(i));
  return inputs;
}

// inputs_ is computed from the member, as the parameter has been moved from by then. This needs
// arguments_ to be declared before inputs_.
KernelNode::KernelNode(const Kernel& kernel, ObjectArray arguments, const LXRect& extent, RoiCallback roi)
    : kernel_(&kernel),
      arguments_(std::move(arguments)),
      inputs_(node_arguments(arguments_)),
      extent_(extent),
      roi_(std::move(roi)) {}

// A number without a child gives null here, and is ignored by set_child.
Node* KernelNode::child(int32_t i) const {
  const int32_t argument = argument_of_child(i);
  return argument < 0 ? nullptr : static_cast<Node*>(arguments_[static_cast<size_t>(argument)].get());
}

void KernelNode::set_child(Ref<Node> node, int32_t i) {
  if (const int32_t argument = argument_of_child(i); argument >= 0)
    arguments_[static_cast<size_t>(argument)] = std::move(node);
}

bool KernelNode::child_type_is_image(int32_t i) const {
  const int32_t argument = argument_of_child(i);
  return argument >= 0 && kernel_->argument_type(argument) != kArgument_sampler2D;
}

// The callback's index counts only textures. If the children's types are texture, something else,
// texture, the third child has index 1.
int32_t KernelNode::image_index(int32_t child) const {
  int32_t index = 0;
  for (int32_t i = 0; i < child; ++i) index += is_texture(kernel_->argument_type(argument_of_child(i)));
  return index;
}

// Without a callback each pixel is taken to need only its own place in the input.
LXRect KernelNode::roi_of_image_child(const LXRect& rect, int32_t i) const {
  return roi_ ? roi_(image_index(i), rect) : rect;
}

void KernelNode::log_missing_callback() const {
  vl_logger_render().log(BWLog::Error, "Error %s kernel %{public}s no longer has its ROI callback.",
                         type() == Type::WarpKernelNode ? "warp" : "general", kernel_->name());
}

// A rough measure, the number of semicolons: `a; b; return c;` counts as 3. A kernel without
// source counts as 0.
int32_t KernelNode::code_complexity() const {
  const std::string_view source = kernel_->source() ? kernel_->source() : "";
  return static_cast<int32_t>(std::count(source.begin(), source.end(), ';'));
}

// Includes the kernel hash, so equal results here mean the same program as well as the same
// arguments and constants.
void KernelNode::add_args_to_hash(XXHashHelper& hash, uint64_t) const {
  add_to_kernel_hash(hash);
  for (const Ref<Object>& argument : arguments_) add_argument_to_digest(hash, argument.get());
  hash.add(kernel_->quarnConstantsDigest());
}

// The length of a data argument decides where the program's other arguments lie in memory.
void KernelNode::add_to_kernel_hash(XXHashHelper& hash) const {
  // Values of arguments stay out of this hash, so nodes that differ only in numbers can share a
  // program.
  kernel_->add_to_digest(hash);
  hash.add(kernel_->outputSize());
  for (const Ref<Object>& argument : arguments_)
    if (const auto* buffer = object_cast<Buffer>(argument.get()); buffer && buffer->data)
      hash.add(uint64_t{buffer->data->length()});
}

std::string KernelNode::description() const {
  return bwFormat("<VL::%s %p, %s>", name_for_type(type()), this, kernel_->name());
}

static std::string words_for_constant(const Ref<BWObject>& value) {
  const auto number = as<BWNumber>(value);
  // Truth values are numbers too, so they must be caught before the number is formatted.
  if (number && number->kind() == BWNumber::Truth) return number->integerValue() ? "true" : "false";
  return number && number->isFloating() ? bwFormat("%g", number->doubleValue()) : value->description();
}

static void print_kernel_constants(FILE* f, const Kernel& kernel) {
  if (const BWDictionary* constants = kernel.quarnConstants())
    for (const auto& [key, value] : *constants) fprintf(f, "\n%s=%s", key, words_for_constant(value));
}

// Inputs show their name and their number in the graph, other arguments their value. The compact
// form of an image and a number is like `(image=(3),radius=5)`; otherwise each argument has its
// own line, followed by the kernel's constants.
void print_kernel_arguments(FILE* f, const Kernel& kernel, std::span<const Ref<Object>> arguments, const NodeText& how,
                            bool namesInputs) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    const auto* input = dynamic_cast<const GraphObject*>(arguments[i].get());
    if (input && !namesInputs) continue;
    const char* name = kernel.argument_name(static_cast<int32_t>(i));
    fprintf(f, "%s%s", !how.compact ? "\n" : i ? "," : "(", name ? name : "");
    if (input && how.numbers && how.numbers->contains(input)) fprintf(f, "=(%d)", how.numbers->at(input));
    // An input's own contents aren't printed here, and a null argument shows just its name.
    if (input || !arguments[i]) continue;
    fprintf(f, "=");
    arguments[i]->print(f, 0);
  }
  if (how.compact && !arguments.empty()) fprintf(f, ")");
  if (!how.compact) print_kernel_constants(f, kernel);
}

void KernelNode::print_for_graph_core(FILE* f, const NodeText& how) const {
  const char* word = type() == Type::ColorKernelNode  ? "colorkernel"
                     : type() == Type::WarpKernelNode ? "warpkernel"
                                                      : "kernel";
  fprintf(f, "%s %s", word, kernel_->name());
  std::span<const Ref<Object>> shown = arguments_;
  // The last argument of a warp kernel is left out of the text.
  if (kernel_->type() == Type::WarpKernel && !shown.empty()) shown = shown.first(shown.size() - 1);
  print_kernel_arguments(f, *kernel_, shown, how);
  if (!how.compact && output_format() != kVLFormatNil)
    fprintf(f, "\noutputFormat=%s", name_for_format(output_format()));
}

// Alpha counts as 1 if the caller says so or if the format can't hold anything else.
ImageKernelNode::ImageKernelNode(const Kernel& kernel, ObjectArray arguments, const LXRect& extent, RoiCallback roi,
                                 const KernelOutput& output)
    : KernelNode(kernel, std::move(arguments), extent, std::move(roi)),
      format_(output.format),
      alphaOne_(output.alphaOne || format_forces_alpha_one(output.format)) {}

void ImageKernelNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  KernelNode::add_args_to_hash(hash, frame);
  hash.add(format_);
  hash.add(uint32_t{alphaOne_});
}

// The child whose channels tell those of the output, or null. Its extent must be infinite: a
// finite image is transparent outside, which formats without alpha can't express.
const Node* ImageKernelNode::channels_of() const {
  const Node* c = kernel_->can_reduce_output_channels() ? child(0) : nullptr;
  return c && LXRectIsInfinite(c->extent()) ? c : nullptr;
}

bool ImageKernelNode::output_is_rg() const {
  return format_is_rg(format_) || (channels_of() && channels_of()->output_is_rg());
}
bool ImageKernelNode::output_is_r() const {
  return format_is_r(format_) || (channels_of() && channels_of()->output_is_r());
}

int32_t ImageKernelNode::output_depth() const {
  // A chosen format decides alone, 1 if deep and -1 if not. Otherwise the input's depth counts
  // only if the kernel preserves the range, and a -1 from it is raised to 0.
  if (format_ != kVLFormatNil) return format_is_deep(format_) ? 1 : -1;
  return kernel_->preserves_range() && child(0) ? std::max(child(0)->output_depth(), 0) : 0;
}

// The callback is asked for the first two children, both with index 0; others get the rectangle as
// it is, as do all if the callback is missing.
LXRect WarpKernelNode::roi_of_child(const LXRect& rect, int32_t i) const {
  if (i != 0 && i != 1) return rect;
  if (roi_) return roi_(0, rect);
  log_missing_callback();
  return rect;
}

// An application's warp may return pixels outside its extent. They are cropped only if they are requested, and that
// must not decide how the warp is resampled.
LXRect WarpKernelNode::seamless() const {
  const bool ends = !kernel_->is_builtin() && !LXRectIsInfinite(extent_);
  // An extent from 0.5 to 10.2 becomes 0 to 11, a little enlarged by kSnap to tolerate rounding.
  return ends ? LXRectInset(LXRectIntegral(extent_), -kSnap, -kSnap) : LXRectInfinite;
}

GeneralKernelNode::GeneralKernelNode(const Kernel& kernel, ObjectArray arguments, std::vector<LXRect> imageExtents,
                                     const LXRect& extent, RoiCallback roi, const KernelOutput& output)
    : ImageKernelNode(kernel, std::move(arguments), extent, std::move(roi), output),
      imageExtents_(std::move(imageExtents)) {
  // The base class collected every node. Those whose argument is neither an image nor a sampler2D
  // remain arguments but are no longer children.
  std::erase_if(inputs_, [&](int32_t argument) {
    const KernelArgumentType t = kernel.argument_type(argument);
    return !is_image_argument(t) && t != kArgument_sampler2D;
  });
}

bool GeneralKernelNode::child_is_ArgumentTypeSampler(int32_t i) const {
  return kernel_->argument_type(argument_of_child(i)) == kArgument_sampler;
}

LXRect GeneralKernelNode::roi_of_child(const LXRect& rect, int32_t i) const {
  if (i < 0 || static_cast<size_t>(i) >= arguments_.size()) return rect;
  // A table may be read anywhere, whatever part of the output is drawn, so all of it is needed.
  if (!child_type_is_image(i)) return LXRectInfinite;
  // Only logs; the call below then falls back to the unchanged rectangle.
  if (!roi_) log_missing_callback();
  return roi_of_image_child(rect, i);
}

bool GeneralKernelNode::alpha_one() const { return alphaOne_ || (channels_of() && channels_of()->alpha_one()); }
bool GeneralKernelNode::output_is_luma() const {
  // A luminance format alone isn't enough, as it says nothing about alpha.
  return (format_is_luminance(format_) && alpha_one()) || (channels_of() && channels_of()->output_is_luma());
}

void GeneralKernelNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  ImageKernelNode::add_args_to_hash(hash, frame);
  // The sizes themselves belong here; the kernel hash below only has whether there are any.
  hash.add(groups);
}

// If a kernel chooses its threadgroups, the program also runs the threads outside the image, so its code is another.
void GeneralKernelNode::add_to_kernel_hash(XXHashHelper& hash) const {
  KernelNode::add_to_kernel_hash(hash);
  hash.add(static_cast<uint32_t>(groups.any()));
}

void GeneralKernelNode::Groups::print(FILE* f) const {
  const auto print = [&](const char* name, const std::array<int32_t, 3>& v) {
    if (all(v)) fprintf(f, "\n%s=(%d,%d,%d)", name, v[0], v[1], v[2]);
  };
  print("threadsPerGroup", threadsPerGroup);
  print("threadgroupsPerGrid", threadgroupsPerGrid);
}

void GeneralKernelNode::print_for_graph_core(FILE* f, const NodeText& how) const {
  KernelNode::print_for_graph_core(f, how);
  if (!how.compact) groups.print(f);
}

// Makes a node's extent cover the rectangle. If it already does, or the rectangle is empty, the
// node itself comes back. An extent of 0 to 10 with 0 to 12 wanted gets a kernel on top that
// passes pixels through and has the extent 0 to 12.
Ref<Node> reaching_over(Ref<Node> node, const LXRect& rect) {
  const LXRect own = Rectangle(node->extent()).integralize(kSnap), wanted = Rectangle(rect).integralize(kSnap);
  if (LXRectIsEmpty(wanted) || LXRectContainsRect(own, wanted)) return node;
  return make<ColorKernelNode>(_vl_pass_thru, ObjectArray{std::move(node)}, LXRectUnion(own, wanted));
}

// The child comes first and the values follow in the order given, which must be that of the
// kernel's parameters. The extent is the node's own, not the child's, so a crop keeps its smaller
// one.
Ref<Node> color_kernel(const ColorKernel& kernel, const NodeWithChild& node,
                       std::initializer_list<Ref<Vector>> values) {
  ObjectArray arguments{Ref<Object>(node.child(0))};
  arguments.insert(arguments.end(), values.begin(), values.end());
  return make<ColorKernelNode>(kernel, std::move(arguments), node.extent());
}

}  // namespace VL
