// Resamples its child through an affine transform. Consecutive transforms become one.
#pragma once
#include "core/geometry.h"
#include "graph/nodes/value-node.h"

namespace VL {

class AffineNode final : public ValueNode<Type::AffineNode, Affine> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, const Affine&);
  // What `resample` has to know of an image with an edge. It repeats the outermost pixels beyond the edge,
  // interpolates, and multiplies by the coverage of each output pixel; the latter only if pixels at or outside the edge
  // are requested. With high quality, downscaling begins with exact halvings.
  struct Frame {
    LXRect edge;   // in coordinates before the transform; infinite if the image has no edge
    LXRect asked;  // the region of interest, after the transform
    // Whether the image may be a source that was decoded at a reduced size, below a transform that scales it back. That
    // transform is merged with this one.
    bool isSource = false;
  };
  static Ref<Node> resample(Ref<Node> child, const Affine&, const Frame&, bool highQuality);

  // `extent_unclamped` after a transform: outside that area, only edge pixels are repeated.
  static LXRect transformed_unclamped(const Affine&, const LXRect& extent, const LXRect& unclamped);

  // Doesn't merge with transforms below.
  AffineNode(Ref<Node> child, const Affine& m) : ValueNode(std::move(child), m) {}

  const Affine& transform() const { return value_; }

  LXRect roi_of_child(const LXRect& r, int32_t) const override { return value_.inverse().applyToRect(r); }
  std::string short_name() const override { return "affine"; }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent() const override { return value_.applyToRect(child_->extent()); }
  LXRect extent_unclamped() const override;
  LXRect seamless() const override { return exact() ? value_.applyToRect(child_->seamless()) : LXRectInfinite; }
  bool is_warp() const override { return true; }
  bool keeps_pixels(int32_t) const override { return exact(); }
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
};

// Whether the node moves whole pixels only.
inline bool is_exact_affine(const Node* n) {
  const auto* affine = object_cast<AffineNode>(n);
  return affine && affine->transform().isOrientationWithIntegralTranslation();
}

}  // namespace VL
