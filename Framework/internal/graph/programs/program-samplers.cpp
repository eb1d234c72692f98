// How kernels of a program sample its inputs.
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"

namespace VL {

// `path` must already lead to the kernel's child, as it is tested before the first step down.
Ref<TextureSampler> ProgramNode::sampler_of_argument(const KernelNode& kernel, int32_t argument, int32_t child,
                                                     std::string path) const {
  const Node* node = kernel.child(child);
  Affine toInput;
  SampleMode sample = SampleMode::Point;
  EdgeMode edge = EdgeMode::Default;
  for (; input_at(path) < 0 && node && node->child_count() > 0; node = node->child(0), path.push_back('0')) {
    if (const auto* affine = object_cast<AffineNode>(node))
      toInput = affine->transform() * toInput;
    else if (const auto* mode = object_cast<SampleModeNode>(node))
      sample = mode->mode();
    else if (node->type() == Type::ClampNode)
      edge = EdgeMode::Clamp;
  }
  const int32_t input = input_at(path);
  // The chain ended at a leaf or a missing child, so there is nothing to sample.
  if (input < 0) return nullptr;
  const auto* general = object_cast<GeneralKernelNode>(&kernel);
  // Counts the images before this argument, because roi_rects() is indexed by image, not by
  // argument. Without an entry there, the child's extent serves as the domain.
  size_t image = 0;
  for (int32_t before = 0; before < argument; before++)
    image += is_image_argument(kernel.kernel().argument_type(before));
  const LXRect domain =
      general && image < general->roi_rects().size() ? general->roi_rects()[image] : kernel.child(child)->extent();
  return make<TextureSampler>(Ref<Node>(this->child(input)), input, toInput.inverse(), domain, sample, edge);
}

}  // namespace VL
