#include "render/srgb-pruning.h"

#include <unordered_set>
#include <vector>

#include "device/context.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

void prune_input_srgb(const Context& context, Node* root) {
  std::vector<Node*> nodes;
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) { nodes.push_back(node); });
  std::unordered_set<const Node*> wantedEncoded{root};
  std::vector<SRGBNode*> decoders;
  for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {  // readers first
    if (auto* srgb = object_cast<SRGBNode>(*node); srgb && srgb->curve() == Curve::Decode)
      decoders.push_back(srgb);
    else if (!SwizzleNode::only_moves_colors(*node) || wantedEncoded.contains(*node))
      for (int32_t i = 0; i < (*node)->child_count(); ++i) wantedEncoded.insert((*node)->child(i));
  }
  std::unordered_set<const Node*> leftToProgram;
  for (SRGBNode* decoder : decoders) {
    Node* source = decoder->child(0);
    while (SwizzleNode::only_moves_colors(source)) source = source->child(0);
    TextureDescriptor* texture = source->texture_bindable();
    if (!texture || !context.supports_sRGB_texture_for_format(texture->format, Context::kSRGBRead)) continue;
    if (wantedEncoded.contains(source)) {
      leftToProgram.insert(decoder);
    } else {
      decoder->set_curve(Curve::None);
      texture->srgb = 1;
    }
  }
  // Those who land between pixels counted on the texture. Now an intermediate holds the light that they mix.
  if (!leftToProgram.empty())
    for (Node* node : nodes)
      for (int32_t i = 0; i < node->child_count(); ++i)
        if (Node* child = node->child(i); leftToProgram.contains(child))
          node->set_child(NoopNode::append_to_tree_and_unref(Ref<Node>(child), NoopReason::SampleMode), i);
}

Ref<Node> prune_output_srgb(const Context& context, Ref<Node> root, TextureDescriptor& texture) {
  while (auto* srgb = object_cast<SRGBNode>(root.get())) {
    if (srgb->curve() == Curve::Decode) break;
    if (srgb->curve() == Curve::Encode) {
      if (!context.supports_sRGB_texture_for_format(texture.format, Context::kSRGBReadWrite)) break;
      texture.srgb = 1;
    }
    root = Ref<Node>(srgb->child(0));
  }
  return root;
}

}  // namespace VL
