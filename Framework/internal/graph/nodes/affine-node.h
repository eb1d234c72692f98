// Resamples its child through an affine transform. Consecutive transforms become one.
#pragma once
#include <optional>

#include "core/geometry.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sources/halvings.h"
#include "graph/nodes/value-node.h"

namespace VL {

class AffineNode final : public ValueNode<Type::AffineNode, Affine> {
 public:
  // With `force` there is a node for the identity too.
  static Ref<Node> append_to_tree(Ref<Node> child, const Affine&, bool force = false);
  // A picture that ends at an edge, with pixels that needn't land on whole ones. Its colours go on beyond the edge, and
  // then the edge says how much of each pixel shows, unless only what lies inside is asked for. In high quality a
  // strong reduction is a chain of exact halvings, each an intermediate of its own.
  struct Frame {
    LXRect edge;   // before the transform; infinite for a picture without one
    LXRect asked;  // after it
    // Whether the picture is another's transform, so that both become one. One that shows up only because a crop had
    // nothing to do stays by itself: what is asked for must not decide how often pixels are mixed.
    bool merges = false;
    // For a picture without an edge, which is halved from the first of its own pixels on: where those lay before a
    // transform that placed them in the result. The recipe tells, since of its layers only those have nodes that show.
    LXRect own = LXRectInfinite;
    Affine placement;
  };
  static Ref<Node> resample(Ref<Node> child, const Affine&, const Frame&, bool highQuality);
  static Halvings halvings(const Affine&);  // of both sides, in that chain

  // Where a transformed picture is more than its edge repeated, from the extents of the picture.
  static LXRect transformed_unclamped(const Affine&, const LXRect& extent, const LXRect& unclamped);

  // As it is, without merging.
  AffineNode(Ref<Node> child, const Affine& m, const LXRect& edge = LXRectInfinite)
      : ValueNode(std::move(child), m), edge_(edge) {}

  const Affine& transform() const { return value_; }
  const LXRect& edge() const { return edge_; }

  LXRect roi_of_child(const LXRect& r, int32_t) const override { return value_.inverse().applyToRect(r); }
  std::string short_name() const override { return "affine"; }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent() const override { return value_.applyToRect(child_->extent()); }
  LXRect extent_unclamped() const override;
  LXRect seamless() const override { return exact() ? value_.applyToRect(child_->seamless()) : LXRectInfinite; }
  bool is_identity() const override { return value_.isIdentity(); }
  bool is_warp() const override { return true; }
  bool keeps_pixels(int32_t) const override { return exact(); }
  std::optional<Affine> way_to_pixel(int32_t) const override {
    return exact() ? std::optional(value_.inverse()) : std::nullopt;
  }
  bool keeps_values() const override { return exact(); }
  bool alpha_one() const override;
  bool output_is_rg() const override { return alpha_one() && child_->output_is_rg(); }
  bool output_is_r() const override { return alpha_one() && child_->output_is_r(); }
  bool output_is_luma() const override { return alpha_one() && child_->output_is_luma(); }
  int32_t output_depth() const override { return exact() ? child_->output_depth() : deep_if_child_is(); }
  PixelFormat output_format() const override { return exact() ? child_->output_format() : kVLFormatNil; }
  Ref<Node> convert_to_kernel_node(Context&) override;

 private:
  bool exact() const { return value_.isOrientationWithIntegralTranslation(); }

  const LXRect edge_;  // of what is resampled, before the transform; it may not show
};

// What is stored for several readers, for one between its pixels: that one gets what it would get alone.
Ref<Node> as_if_alone(Ref<Node>);

// The node for readers that need not meet whole pixels. Beyond the edge its outermost pixels go on, so that nothing
// that lies there has an influence; those that have faded at the edge do so as whole ones.
Ref<Node> within_edge(Ref<Node>, const LXRect& edge);
// What must be there of the picture for those who read that region of it so: with the pixels that go on.
LXRect region_within_edge(const LXRect& read, const LXRect& edge);

// The corners of what was turned fade a little further out than the picture reaches, which nobody may see who asks for
// more than that.
Ref<Node> without_far_corners(Ref<Node>, const LXRect& asked);
bool cuts_far_corners(const Node&);  // and nothing else

// For readers between pixels of what can't be computed there: its pixels, which are mixed, or the nearest of them.
Ref<Node> readable_between_pixels(Ref<Node>);

// How the pixels lie of a picture that is sampled without interpolation. A composite isn't, whatever it is made of.
std::optional<Affine> placement_of_nearest(const Node*);
// For what is made of such a picture and doesn't tell any more, as it is stored.
Ref<Node> sampled_nearest(Ref<Node>, const Affine& placement);
// An intermediate that is read like the picture in it.
Ref<Node> stored_as_sampled(Ref<Node>, NoopReason);

// Whether the node moves whole pixels only.
inline bool is_exact_affine(const Node* n) {
  const auto* affine = object_cast<AffineNode>(n);
  return affine && affine->transform().isOrientationWithIntegralTranslation();
}

}  // namespace VL
