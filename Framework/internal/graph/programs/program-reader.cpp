/*
 * Resolves what the kernels of a program read, at the path that the reader currently stands on.
 * The header's parameters() moves the path to a child and calls find_child, which yields a colour
 * node or a texture; for samplers, find_sampler follows the nodes down to the input and folds them
 * into one TextureSampler. Whatever can't be resolved sets failed_, which nothing here resets, so
 * one check after the whole walk is enough.
 */
#include "graph/programs/program-reader.h"

#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

Ref<TextureSampler> ProgramReader::texture(int32_t input) const {
  return make<TextureSampler>(Ref<Node>(program_.child(input)), input, Affine(), LXRect(), SampleMode::Point,
                              EdgeMode::Default);
}

Ref<const KernelNode> ProgramReader::kernel(Node& node) {
  Ref<Node> form = node.convert_to_kernel_node(context_);
  // Without a converted form, the node itself has to be a kernel node.
  if (!form) form = Ref<Node>(&node);
  if (is_kernel_node(form->type())) return static_cast<const KernelNode*>(form.get());
  failed_ = true;
  return nullptr;
}

bool ProgramReader::find_child(const KernelNode& kernel, int32_t child, KernelParameter& p) {
  using enum KernelParameter::Gets;
  if (p.type == kArgument_sampler) {
    p.gets = Sampler;
    find_sampler(kernel, child, p);
  } else if (p.type == kArgument_sampler2D) {
    p.gets = Table;
    if (const int32_t i = input(); i >= 0) p.texture = make<TextureSampler>(Ref<Node>(program_.child(i)), i);
  } else {
    p.gets = Color;
    p.node = kernel.child(child);
  }
  // A sampler that leads to no input leaves the texture null, and the parameter is then not passed
  // to `take`.
  const bool found = p.node || p.texture;
  failed_ |= !found;
  return found;
}

// Nodes on the way to the input only tell how it is sampled: by a transform, a sample mode, a clamped edge or a
// swizzle.
void ProgramReader::find_sampler(const KernelNode& kernel, int32_t child, KernelParameter& p) const {
  // Gathers the transform from the input up to the kernel, lowest node first; the inverse is
  // passed on. With a scale by 2 above a shift by 10, x = 5 of the input appears at 30, and the
  // inverse takes 30 back to 5.
  Affine toInput;
  SampleMode sample = SampleMode::Point;
  EdgeMode edge = EdgeMode::Default;
  NodePath path = path_;
  const Node* node = kernel.child(child);
  for (; program_.input_at(path) < 0 && node && node->child_count() > 0; node = node->child(0), path.push_back(0)) {
    if (const auto* affine = object_cast<AffineNode>(node)) toInput = affine->transform() * toInput;
    // The mode nearest to the input wins, whereas for swizzles below it is the topmost one that
    // isn't the identity.
    if (const auto* mode = object_cast<SampleModeNode>(node)) sample = mode->mode();
    if (object_cast<ClampNode>(node)) edge = EdgeMode::Clamp;
    if (const auto* s = object_cast<SwizzleNode>(node); s && p.swizzle == kSwizzle_identity)
      p.swizzle = s->swizzletype();
  }
  const int32_t input = program_.input_at(path);
  if (input < 0) return;
  const auto* general = object_cast<GeneralKernelNode>(&kernel);
  // image_extents() has entries for image arguments only. If arguments 0 and 2 are images,
  // argument 2 has entry 1.
  size_t image = 0;
  for (int32_t before = 0; before < p.index; before++)
    image += is_image_argument(kernel.kernel().argument_type(before));
  const LXRect domain = general && image < general->image_extents().size() ? general->image_extents()[image]
                                                                           : kernel.child(child)->extent();
  p.texture = make<TextureSampler>(Ref<Node>(program_.child(input)), input, toInput.inverse(), domain, sample, edge);
}

}  // namespace VL
