#include "render/srgb-pruning.h"

#include <unordered_set>

#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"
#include "render/context.h"

namespace VL {

void prune_input_srgb(const Context& context, Node* root) {
  std::unordered_set<Node*> bindable, shared;
  std::vector<SRGBNode*> decoders;
  // Also behind a swizzle that only moves colours.
  const auto reads_bindable = [&](Node* child) {
    if (bindable.contains(child)) return true;
    const auto* swizzle = object_cast<SwizzleNode>(child);
    if (!swizzle || !bindable.contains(swizzle->child(0))) return false;
    const SwizzleType t = swizzle->swizzletype();
    return t == kSwizzle_bgra || t == kSwizzle_rgb1 || t == kSwizzle_bgr1;
  };
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) {
    const TextureDescriptor* texture = node->texture_bindable();
    if (texture && context.supports_sRGB_texture_for_format(texture->format, Context::kSRGBRead)) {
      bindable.insert(node);
      return;
    }
    auto* srgb = object_cast<SRGBNode>(node);
    for (int32_t i = 0; i < node->child_count(); ++i) {
      if (!reads_bindable(node->child(i))) continue;
      if (srgb && srgb->direction() == -1)
        decoders.push_back(srgb);
      else
        shared.insert(node->child(i));
    }
  });
  for (SRGBNode* decoder : decoders) {
    Node* source = decoder->child(0);
    // A swizzle between the two is no reader of its own.
    if (shared.contains(source)) continue;
    TextureDescriptor* texture = source->texture_bindable();
    if (!texture) texture = source->child(0)->texture_bindable();
    decoder->set_direction(0);
    texture->srgb = 1;
  }
}

Ref<Node> prune_output_srgb(const Context& context, Ref<Node> root, TextureDescriptor& texture) {
  while (auto* srgb = object_cast<SRGBNode>(root.get())) {
    if (srgb->direction() < 0) break;
    if (srgb->direction() == 1) {
      if (!context.supports_sRGB_texture_for_format(texture.format, Context::kSRGBReadWrite)) break;
      texture.srgb = 1;
    }
    root = Ref<Node>(srgb->child(0));
  }
  return root;
}

}  // namespace VL
