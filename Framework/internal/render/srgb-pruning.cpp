#include "render/srgb-pruning.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "device/context.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

// Those that are computed between their pixels too, as the transforms and warps above them land there.
static std::unordered_set<const Node*> computed_between_pixels(const std::vector<Node*>& readersFirst) {
  std::unordered_set<const Node*> found;
  for (const Node* node : readersFirst) {
    const Type t = node->type();
    const bool readsIntermediates = t == Type::NoopNode || t == Type::ProcessorNode || t == Type::GeneralKernelNode;
    for (int32_t i = 0; i < node->child_count() && !readsIntermediates; ++i)
      if (node->child(i) && (found.contains(node) || (node->is_warp() && !node->keeps_pixels(i))))
        found.insert(node->child(i));
  }
  return found;
}

void prune_input_srgb(const Context& context, Node* root) {
  std::vector<Node*> nodes;
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) { nodes.push_back(node); });
  std::reverse(nodes.begin(), nodes.end());  // readers first
  std::unordered_set<const Node*> wantedEncoded{root};
  std::unordered_map<const Node*, int32_t> readers;
  std::vector<SRGBNode*> decoders;
  for (Node* node : nodes) {
    auto* srgb = object_cast<SRGBNode>(node);
    const bool decodes = srgb && srgb->curve() == Curve::Decode;
    if (decodes) decoders.push_back(srgb);
    const bool encoded = !decodes && (!SwizzleNode::only_moves_colors(node) || wantedEncoded.contains(node));
    for (int32_t i = 0; i < node->child_count(); ++i) {
      ++readers[node->child(i)];
      if (encoded) wantedEncoded.insert(node->child(i));
    }
  }

  const std::unordered_set<const Node*> between = computed_between_pixels(nodes);
  std::unordered_map<const Node*, Ref<Node>> inPlaceOf;
  std::vector<Ref<Node>> replaced;  // which are still among the nodes
  // Those who land between pixels counted on the texture. Now an intermediate holds the light that they mix.
  const auto leave_to_program = [&](Node& light) {
    if (between.contains(&light))
      inPlaceOf[&light] = NoopNode::append_to_tree_and_unref(Ref<Node>(&light), NoopReason::SampleMode);
  };
  for (SRGBNode* decoder : decoders) {
    Node* source = decoder->child(0);
    while (SwizzleNode::only_moves_colors(source)) source = source->child(0);
    TextureDescriptor* texture = source->texture_bindable();
    if (!texture || !context.supports_sRGB_texture_for_format(texture->format, Context::kSRGBRead)) continue;
    if (wantedEncoded.contains(source)) {
      leave_to_program(*decoder);
    } else {
      decoder->set_curve(Curve::None);
      texture->srgb = 1;
    }
  }
  // Under alpha a program decodes as fast, unless it would need a pass of its own.
  for (const Node* light : between) {
    LeafNode* source = SRGBNode::source_decoded_under_alpha(*light);
    const Node* step = source ? light->child(0) : nullptr;
    while (step && readers[step] == 1) step = step->child(0);
    if (step) {
      leave_to_program(const_cast<Node&>(*light));
    } else if (source) {
      source->texture_bindable()->srgb = TextureDescriptor::kUnderAlpha;
      inPlaceOf[light] = make<SRGBNode>(Ref<Node>(source), Curve::None);
      replaced.emplace_back(const_cast<Node*>(light));
    }
  }
  if (!inPlaceOf.empty())
    for (Node* node : nodes)
      for (int32_t i = 0; i < node->child_count(); ++i)
        if (const auto other = inPlaceOf.find(node->child(i)); other != inPlaceOf.end())
          node->set_child(other->second, i);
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
