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

namespace {

// The nodes of a render graph, parents first, and which of them are read as sRGB-encoded values.
struct Survey {
  std::vector<Node*> nodes;
  std::vector<SRGBNode*> decoders;
  std::unordered_set<const Node*> wantedEncoded;
  std::unordered_map<const Node*, int32_t> readers;

  explicit Survey(Node* root) : wantedEncoded{root} {
    GraphObject::traverse_unique(root, [&](Node* node, int32_t) { nodes.push_back(node); });
    std::reverse(nodes.begin(), nodes.end());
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
  }

  // The nodes that are evaluated at fractional positions, because a transform or warp above reads them there.
  std::unordered_set<const Node*> computed_between_pixels() const {
    std::unordered_set<const Node*> found;
    for (const Node* node : nodes) {
      const Type t = node->type();
      const bool readsIntermediates = t == Type::NoopNode || t == Type::ProcessorNode || t == Type::GeneralKernelNode;
      for (int32_t i = 0; i < node->child_count() && !readsIntermediates; ++i)
        if (node->child(i) && (found.contains(node) || (node->is_warp() && !node->keeps_pixels(i))))
          found.insert(node->child(i));
    }
    return found;
  }
};

// Replaces nodes by others.
class Replacements {
 public:
  void replace(const Node* node, Ref<Node> other) {
    kept_.emplace_back(const_cast<Node*>(node));
    inPlaceOf_[node] = std::move(other);
  }
  void apply(const std::vector<Node*>& nodes) const {
    if (inPlaceOf_.empty()) return;
    for (Node* node : nodes)
      for (int32_t i = 0; i < node->child_count(); ++i)
        if (const auto other = inPlaceOf_.find(node->child(i)); other != inPlaceOf_.end())
          node->set_child(other->second, i);
  }

 private:
  std::unordered_map<const Node*, Ref<Node>> inPlaceOf_;
  std::vector<Ref<Node>> kept_;  // replaced nodes, to which others may still point
};

}  // namespace

void prune_input_srgb(const Context& context, Node* root) {
  const Survey survey(root);
  const std::unordered_set<const Node*> between = survey.computed_between_pixels();
  Replacements replacements;
  // The program decodes now, not the texture. Nodes that are resampled then need an intermediate, so that linear light
  // is interpolated.
  const auto leave_to_program = [&](const Node* light) {
    if (between.contains(light))
      replacements.replace(
          light, NoopNode::append_to_tree_and_unref(Ref<Node>(const_cast<Node*>(light)), NoopReason::SampleMode));
  };
  for (SRGBNode* decoder : survey.decoders) {
    Node* source = decoder->child(0);
    while (SwizzleNode::only_moves_colors(source)) source = source->child(0);
    TextureDescriptor* texture = source->texture_bindable();
    if (!texture || !context.supports_sRGB_texture_for_format(texture->format, Context::kSRGBRead)) continue;
    if (survey.wantedEncoded.contains(source)) {
      leave_to_program(decoder);
    } else {
      decoder->set_curve(Curve::None);
      texture->srgb = 1;
    }
  }
  // A program decodes premultiplied colours as fast as a texture, unless that takes a pass of its own.
  for (const Node* light : between) {
    LeafNode* source = SRGBNode::source_decoded_under_alpha(*light);
    const Node* step = source ? light->child(0) : nullptr;
    while (step && survey.readers.at(step) == 1) step = step->child(0);
    if (step) {
      leave_to_program(light);
    } else if (source) {
      source->texture_bindable()->srgb = TextureDescriptor::kUnderAlpha;
      replacements.replace(light, make<SRGBNode>(Ref<Node>(source), Curve::None));
    }
  }
  replacements.apply(survey.nodes);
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
