#include "graph/nodes/between-pixels.h"

#include <algorithm>

#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

// Whether a general kernel, such as a blur, computes the pixels. It is slow and computes whole pixels only, so reading
// stored ones is as good.
static bool is_general(const Node& node) {
  const Node* below = &node;
  while (below->child_count() == 1 && below->type() != Type::NoopNode && below->keeps_pixels(0))
    below = below->child(0);
  return below->type() == Type::GeneralKernelNode;
}

Ref<Node> as_if_unshared(Ref<Node> node) {
  if (const auto* noop = object_cast<NoopNode>(node.get())) {
    const Node* stored = noop->child(0);
    if (noop->reason() != NoopReason::MultiUse) return node;
    if (!LXRectIsNull(stored->seamless()) && !is_general(*stored)) return adopt_child(*noop);
    return is_sampled_nearest(stored) ? sampled_nearest(std::move(node)) : node;
  }
  const auto* crop = object_cast<CropNode>(node.get());
  const auto* clamp = object_cast<ClampNode>(node.get());
  if (!crop && !clamp && !is_exact_affine(node.get())) return node;
  Ref<Node> below = as_if_unshared(adopt_child(*node));
  if (below.get() == node->child(0)) return node;
  if (crop) return make<CropNode>(std::move(below), crop->rect(), crop->spread());
  if (clamp) return make<ClampNode>(std::move(below), clamp->rect());
  return make<AffineNode>(std::move(below), static_cast<const AffineNode&>(*node).transform());
}

// Whether the node is a kernel without image inputs. It has no pixels of its own, and can be evaluated at any
// resolution.
static bool is_drawing(const Node& node) {
  return node.type() == Type::ColorKernelNode && !LXRectIsNull(node.seamless());
}

// Clamps a drawing to its edge. ClampNode reads up to half a pixel before the end of its rectangle, which is therefore
// enlarged, but a little less, so that nothing shows that begins exactly at the edge.
static Ref<Node> clamped_drawing(Ref<Node> drawing, const LXRect& edge) {
  const auto beyond = [](double size) { return 0.5 - std::min(size / 10000, kSnap); };
  return make<ClampNode>(std::move(drawing), LXRectInset(edge, -beyond(edge.width), -beyond(edge.height)));
}

// If the node is a drawing, perhaps clamped, moved or recoloured: returns it without the crops that cut no more than
// `edge` does. Null if anything else was done to it.
static Ref<Node> uncropped_drawing(const Ref<Node>& node, const LXRect& edge) {
  if (is_drawing(*node)) return node;
  if (const auto* crop = object_cast<CropNode>(node.get())) {
    const bool cutsMore = !LXRectContainsRect(LXRectInset(crop->rect(), -kSnap, -kSnap), edge);
    return cutsMore || crop->is_resampled() ? nullptr : uncropped_drawing(adopt_child(*crop), edge);
  }
  if (const auto* clamp = object_cast<ClampNode>(node.get())) {
    Ref<Node> below = uncropped_drawing(adopt_child(*clamp), clamp->rect());
    return below ? clamped_drawing(std::move(below), clamp->rect()) : below;
  }
  if (const auto* matrix = object_cast<ColorMatrixNode>(node.get())) {
    Ref<Node> below = uncropped_drawing(adopt_child(*matrix), edge);
    return below ? make<ColorMatrixNode>(std::move(below), matrix->matrix()) : below;
  }
  if (is_exact_affine(node.get())) {
    const Affine m = static_cast<const AffineNode&>(*node).transform();
    Ref<Node> below = uncropped_drawing(adopt_child(*node), m.inverse().applyToRect(edge));
    return below ? make<AffineNode>(std::move(below), m) : below;
  }
  return nullptr;
}

Ref<Node> within_edge(Ref<Node> node, const LXRect& edge) {
  if (LXRectContainsRect(node->seamless(), edge))
    if (Ref<Node> drawing = uncropped_drawing(node, edge))
      return LXRectIsInfinite(edge) ? drawing : clamped_drawing(std::move(drawing), edge);
  // A source of reduced size has full pixels up to its edge, even if that lies between them.
  const LeafNode* source = LeafNode::below(*node);
  const LXRect inner = source && source->halvings() ? source->extent_unclamped() : pixels_within(edge);
  // Where the node has no pixels, nothing is interpolated.
  if (!LXRectContainsRect(node->seamless(), LXRectIntersection(inner, pixels_around(node->extent()))))
    node = readable_between_pixels(std::move(node));
  return LXRectIsInfinite(edge) ? node : ClampNode::append_to_tree(std::move(node), inner);
}

LXRect region_within_edge(const LXRect& read, const LXRect& edge) {
  const LXRect inner = pixels_within(edge);
  if (LXRectContainsRect(inner, read) || !LXRectIntersectsRect(read, LXRectInset(edge, -1, -1))) return read;
  return LXRectUnion(read, LXRectUnion(ClampNode::adjust_roi_for_clamp_rect(read, inner),
                                       ClampNode::adjust_roi_for_clamp_rect(read, pixels_around(edge))));
}

Ref<Node> readable_between_pixels(Ref<Node> node) {
  if (is_sampled_nearest(node.get())) return sampled_nearest(std::move(node));
  return NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::SampleMode);
}

}  // namespace VL
