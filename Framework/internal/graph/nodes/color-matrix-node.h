// Applies a colour matrix. Consecutive ones are multiplied.
#pragma once
#include "graph/nodes/color-matrix.h"
#include "graph/nodes/value-node.h"

namespace VL {

class ColorMatrixNode final : public ValueNode<Type::ColorMatrixNode, ColorMatrix> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, const ColorMatrix&, bool allow_reorder);
  ColorMatrixNode(Ref<Node> child, const ColorMatrix& m) : ValueNode(std::move(child), m) {}

  const ColorMatrix& matrix() const { return value_; }

  std::string short_name() const override { return "colormatrix"; }
  void print_for_graph_short(FILE*) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  // An alpha bias gives even fully transparent pixels some alpha, so the result no longer ends
  // where the child does.
  LXRect extent() const override { return value_.is_alpha_biased() ? LXRectInfinite : child_->extent(); }
  LXRect extent_unclamped() const override {
    return value_.shows_around(child_->extent()) ? LXRectInfinite : child_->extent_unclamped();
  }
  // The child can be resampled before the matrix only if averaging first gives the same pixels. An
  // opaque child allows more matrices.
  LXRect seamless() const override { return value_.keeps_means(child_->alpha_one()) ? child_->seamless() : LXRectNull; }
  // RRRA only copies red, so it adds no new values. Any other form counts as extended, even if its
  // factors are all below 1, since the coefficients aren't examined.
  bool may_be_extended_range() const override { return !value_.is_rrra() || child_->may_be_extended_range(); }
  bool alpha_one() const override {
    return value_.is_alpha_one() || (value_.is_alpha_preserving() && child_->alpha_one());
  }
  bool output_is_rg() const override { return false; }
  bool output_is_r() const override { return false; }
  // RRRA makes the three colours equal, but alpha still has to be 1 throughout. append_to_tree()
  // uses this to drop a repeated RRRA.
  bool output_is_luma() const override { return child_->alpha_one() && value_.is_rrra(); }
  int32_t output_depth() const override { return deep_if_child_is(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

 private:
  std::string name() const;
};

}  // namespace VL
