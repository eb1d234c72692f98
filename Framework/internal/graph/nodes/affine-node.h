// Resamples its child through an affine transform. Consecutive transforms become one.
#pragma once
#include <optional>

#include "core/geometry.h"
#include "graph/nodes/value-node.h"

namespace VL {

class AffineNode final : public ValueNode<Type::AffineNode, Affine> {
 public:
  // With `force` there is a node for the identity too.
  static Ref<Node> append_to_tree(Ref<Node> child, const Affine&, bool force = false);
  // A picture that ends at an edge, with pixels that needn't land on whole ones. Its colours go on beyond the edge, and
  // then the edge says how much of each pixel shows, unless only what lies inside is asked for. In high quality, one
  // that gets smaller is halved first.
  struct Frame {
    LXRect edge;   // before the transform; infinite for a picture without one
    LXRect asked;  // after it
    // Whether a source may come smaller than it is, below a transform that gives it its size, which joins this one.
    bool isSource = false;
  };
  static Ref<Node> resample(Ref<Node> child, const Affine&, const Frame&, bool highQuality);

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

// Whether the node moves whole pixels only.
inline bool is_exact_affine(const Node* n) {
  const auto* affine = object_cast<AffineNode>(n);
  return affine && affine->transform().isOrientationWithIntegralTranslation();
}

}  // namespace VL
