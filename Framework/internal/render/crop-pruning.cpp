/*
 * Walks down from the root while nodes have a single child and pass pixels on, and unlinks each
 * crop that contains the region asked of it. The first node of another kind ends the walk.
 */
#include "render/crop-pruning.h"

#include "graph/nodes/affine-node.h"
#include "graph/nodes/crop-node.h"

namespace VL {

// Whether the node only changes single pixels or moves whole ones, and has one parent.
static bool passes_pixels_on(const Node& node) {
  const Type t = node.type();
  const bool stored = !node.has_program() || t == Type::NoopNode || t == Type::ProcessorNode ||
                      t == Type::ConvertNode || t == Type::GeneralKernelNode;
  // A node with several users is left alone, since set_child() would change it for all of them.
  return node.child_count() == 1 && !stored && !node.isMultiUse() && (!node.is_warp() || is_exact_affine(&node));
}

Ref<Node> prune_crops(Ref<Node> root, const LXRect& asked) {
  Node* above = nullptr;
  LXRect region = asked;
  for (Node* node = root.get(); node && passes_pixels_on(*node);) {
    const auto* crop = object_cast<CropNode>(node);
    if (crop && crop->keeps_whole_pixels() && LXRectContainsRect(crop->rect(), region)) {
      // Holds the child while the crop above it is let go.
      const Ref<Node> below(node->child(0));
      above ? above->set_child(below, 0) : void(root = below);
      node = below.get();
      continue;
    }
    region = node->region_of_child(region, 0);
    above = node;
    node = node->child(0);
  }
  return root;
}

}  // namespace VL
