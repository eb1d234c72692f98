/*
 * Adds sRGB curves to the graph, drops those that cancel out, and turns the rest into kernels. A
 * new curve sinks towards its source, where the texture may be able to decode in its place; the
 * queries on nodes find out whether it can. A curve of None makes a node an identity, yet it still
 * converts to a kernel that changes nothing.
 */
#include "graph/nodes/srgb-node.h"

#include "core/hash.h"
#include "graph/append.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/processors/processor-reading.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

Ref<Node> SRGBNode::append_to_tree(Ref<Node> child, Curve curve, bool allow_reorder) {
  if (curve == Curve::None) return child;
  return append_below_warps(std::move(child), allow_reorder, [&](Ref<Node> target) -> Ref<Node> {
    if (const auto* fill = object_cast<FillNode>(target.get()); fill && fill->colorIsEmpty()) return target;
    // Encoding and decoding undo each other, so the child of the node below is the result.
    if (const auto* below = object_cast<SRGBNode>(target.get()); below && below->value_ == inverse(curve))
      return adopt_child(*below);
    // Goes below a crop, since transparent pixels stay transparent. Next to its source, the curve can be left to the
    // texture.
    if (auto* crop = object_cast<CropNode>(target.get());
        allow_reorder && crop && !crop->isMultiUse() && crop->keeps_whole_pixels()) {
      // The crop is changed in place, which is why it must have no other users: they would get the
      // curve too. The recursion lets the curve pass several crops and still cancel against one
      // beneath them.
      crop->set_child(append_to_tree(Ref<Node>(crop->child(0)), curve, true), 0);
      return target;
    }
    return make<SRGBNode>(std::move(target), curve);
  });
}

LeafNode* SRGBNode::source_decoded_under_alpha(const Node& node) {
  const Node* last = end_of_srgb_under_alpha(node, Curve::Decode);
  auto* source = last ? dynamic_cast<LeafNode*>(last->child(0)) : nullptr;
  return source && source->modes().decodesUnderAlpha ? source : nullptr;
}

bool SRGBNode::is_as_child() const {
  const TextureDescriptor* texture = child_->texture_bindable();
  return is_identity() && !(texture && texture->srgb == TextureDescriptor::kUnderAlpha);
}

bool SRGBNode::texture_decodes() const {
  // The curve treats red, green and blue alike, so swizzles that only reorder colours or set alpha
  // to one don't hide the source.
  const Node* node = child_.get();
  while (SwizzleNode::only_moves_colors(node)) node = node->child(0);
  const auto* source = dynamic_cast<const LeafNode*>(node);
  return value_ == Curve::Decode && source && source->modes().decodes;
}

// Linear light must be interpolated, not encoded values.
LXRect SRGBNode::seamless() const { return is_identity() || texture_decodes() ? child_->seamless() : LXRectNull; }

const char* SRGBNode::name_for_curve(Curve curve) {
  switch (curve) {
    case Curve::Decode: return "srgb_to_linear";
    case Curve::None: return "srgb_noop";
    case Curve::Encode: return "linear_to_srgb";
  }
  return "srgb_invalid";
}

// The name follows the current curve, so a node whose curve was set to None no longer hashes like
// one that decodes.
void SRGBNode::add_to_kernel_hash(XXHashHelper& hash) const { hash.addstr("builtin_" + short_name()); }

Ref<Node> SRGBNode::convert_to_kernel_node(Context&) {
  switch (value_) {
    case Curve::Decode: return color_kernel(_vl_srgb_to_lin, *this);
    case Curve::None: break;
    case Curve::Encode: return color_kernel(_vl_lin_to_srgb, *this);
  }
  return color_kernel(_vl_srgb_noop, *this);
}

}  // namespace VL
