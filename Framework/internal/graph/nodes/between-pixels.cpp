#include "graph/nodes/between-pixels.h"

#include <algorithm>
#include <cmath>

#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

// What the steps on single pixels are done to. `cuts` counts the crops among them that make pixels fade.
static const Node& below_pixel_steps(const Node& node, int32_t& cuts) {
  const Node* below = &node;
  for (; below->child_count() == 1 && below->type() != Type::NoopNode && below->keeps_pixels(0);
       below = below->child(0)) {
    const auto* crop = object_cast<CropNode>(below);
    cuts += crop && !crop->keeps_whole_pixels();
  }
  return *below;
}

// What is costly, such as a blur, has whole pixels only, which are as good stored.
static bool is_general(const Node& node) {
  int32_t cuts = 0;
  return below_pixel_steps(node, cuts).type() == Type::GeneralKernelNode;
}

Ref<Node> as_if_alone(Ref<Node> node) {
  if (const auto* noop = object_cast<NoopNode>(node.get())) {
    const Node* stored = noop->child(0);
    if (noop->reason() != NoopReason::MultiUse) return node;
    if (!LXRectIsNull(stored->seamless()) && !is_general(*stored)) return adopt_child(*noop);
    const auto nearest = placement_of_nearest(stored);
    return nearest ? sampled_nearest(std::move(node), *nearest) : node;
  }
  const auto* crop = object_cast<CropNode>(node.get());
  const auto* clamp = object_cast<ClampNode>(node.get());
  if (!crop && !clamp && !is_exact_affine(node.get())) return node;
  Ref<Node> below = as_if_alone(adopt_child(*node));
  if (below.get() == node->child(0)) return node;
  if (crop) return make<CropNode>(std::move(below), crop->rect(), crop->spread(), crop->picture());
  if (clamp) return make<ClampNode>(std::move(below), clamp->rect());
  return make<AffineNode>(std::move(below), static_cast<const AffineNode&>(*node).transform());
}

// For readers between pixels, which find no more of the corners than the edge lets them.
static Ref<Node> with_far_corners(Ref<Node> node) {
  if (cuts_far_corners(*node)) return adopt_child(*node);
  const auto* crop = object_cast<CropNode>(node.get());
  if (!crop || crop->is_resampled() || !cuts_far_corners(*crop->child(0))) return node;
  const LXRect rect = crop->rect(), picture = crop->picture();
  return make<CropNode>(adopt_child(*adopt_child(*crop)), rect, PixelSpread(), picture);
}

// Where those who read between pixels stay. Of a pixel that is partly the picture's they come as far as to its middle,
// but the less there is of it, the less far: what a crop has all but cut away must not come back.
static LXRect readable_part(const LXRect& edge) {
  const auto end = [](double to) { return std::floor(to) + std::min(2 * (to - std::floor(to)), 1.0); };
  const double x = -end(-edge.x), y = -end(-edge.y);
  return {x, y, end(LXRectGetMaxX(edge)) - x, end(LXRectGetMaxY(edge)) - y};
}

constexpr double kSnap = 0.001;  // nearer edges are one

// Takes away a crop that cuts no more than that edge does. Whole pixels lie below it, of which nothing is read beyond
// the edge. One of several layers may have been cropped more than all of them.
static bool take_crop(Ref<Node>& node, const LXRect& edge) {
  if (is_exact_affine(node.get())) {
    const Affine m = static_cast<const AffineNode&>(*node).transform();
    Ref<Node> below = adopt_child(*node);
    if (!take_crop(below, m.inverse().applyToRect(edge))) return false;
    node = make<AffineNode>(std::move(below), m);
    return true;
  }
  const auto* crop = object_cast<CropNode>(node.get());
  if (!crop || crop->is_resampled() || !LXRectContainsRect(crop->picture(), pixels_around(edge))) return false;
  if (!LXRectContainsRect(LXRectInset(crop->rect(), -kSnap, -kSnap), edge)) return false;
  node = adopt_child(*crop);
  return true;
}

// A kernel without pictures draws as finely as it is shown: there are no pixels of its own.
static bool is_drawing(const Node& node) {
  return node.type() == Type::ColorKernelNode && !LXRectIsNull(node.seamless());
}

// All of a drawing up to its edge shows, but not what begins there. The clamp itself stops half a pixel before its end.
static Ref<Node> clamped_drawing(Ref<Node> drawing, const LXRect& edge) {
  const auto beyond = [](double size) { return 0.5 - std::min(size / 10000, kSnap); };
  return make<ClampNode>(std::move(drawing), LXRectInset(edge, -beyond(edge.width), -beyond(edge.height)));
}

// A drawing, perhaps clamped, moved or in other colours, without the crops that cut no more than that edge does. None
// where anything else was done to it.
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

// For a picture that ends between pixels, whose outermost ones have colours of their own.
static Ref<Node> within_partial_pixels(Ref<Node> node, const LXRect& edge) {
  const LXRect readable = readable_part(edge);
  const bool isWhole = take_crop(node, edge);
  if (LXRectContainsRect(node->seamless(), edge)) {
    int32_t cuts = 0;
    const Node& below = below_pixel_steps(*node, cuts);
    const bool isWarp = below.is_warp() && below.type() != Type::GeneralKernelNode;
    if (isWhole ? isWarp || below.child_count() == 0 : below.child_count() == 0 && cuts < 2) {
      // Between pixels, a crop fades over one that has its middle at the edge. Two that cut the same pixel fade
      // otherwise.
      if (cuts && !isWhole) node = make<CropNode>(std::move(node), LXRectInset(edge, -1, -1), kRestored, edge);
      return make<ClampNode>(std::move(node), readable);
    }
    // What a warp gives has faded but for half a pixel within its edge.
    if (isWarp && std::min(edge.width, edge.height) >= 1 - kSnap) return make<ClampNode>(std::move(node), edge);
  }
  const bool isStored = node->type() == Type::NoopNode;
  if (!isWhole) node = make<CropNode>(std::move(node), pixels_around(edge), kRestored, edge);
  if (!isWhole && isStored) node = make<CropNode>(std::move(node), pixels_around(edge), kEvenly, edge);
  if (!isStored) node = readable_between_pixels(std::move(node));
  return make<ClampNode>(std::move(node), readable);
}

Ref<Node> within_edge(Ref<Node> node, const LXRect& edge) {
  node = with_far_corners(std::move(node));
  if (LXRectContainsRect(node->seamless(), edge))
    if (Ref<Node> drawing = uncropped_drawing(node, edge))
      return LXRectIsInfinite(edge) ? drawing : clamped_drawing(std::move(drawing), edge);
  // A source that was read smaller has whole pixels up to its edge, wherever that is.
  const LeafNode* source = LeafNode::below(*node);
  const bool smaller = source && source->halvings();
  const LXRect inner = smaller ? source->extent_unclamped() : pixels_within(edge);
  if (!smaller && !LXRectEqualToRect(inner, pixels_around(edge)) && !placement_of_nearest(node.get()))
    return within_partial_pixels(std::move(node), edge);
  // Where it has no pixels there is nothing to mix.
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
  if (const auto nearest = placement_of_nearest(node.get())) return sampled_nearest(std::move(node), *nearest);
  return NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::SampleMode);
}

}  // namespace VL
