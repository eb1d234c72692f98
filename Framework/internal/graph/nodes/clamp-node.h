// Clamps positions to a rectangle, so that its edge pixels are repeated to infinity, or colours to a range.
#pragma once
#include "graph/nodes/rect-node.h"

namespace VL {

class ClampNode final : public RectNode<Type::ClampNode> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, const LXRect&);
  // The region of interest below a clamp: the part of its rectangle that is read for a requested region.
  static LXRect adjust_roi_for_clamp_rect(const LXRect& requested, const LXRect& clamp);

  ClampNode(Ref<Node> child, const LXRect& rect) : RectNode(std::move(child), rect) {}

  std::string short_name() const override { return "clampRect"; }
  LXRect roi_of_child(const LXRect& r, int32_t) const override { return adjust_roi_for_clamp_rect(r, value_); }
  LXRect extent() const override { return LXRectInfinite; }
  LXRect extent_unclamped() const override { return value_; }
  LXRect seamless() const override {
    return LXRectContainsRect(child_->seamless(), value_) ? LXRectInfinite : LXRectNull;
  }
  bool is_warp() const override { return true; }
  bool keeps_pixels(int32_t) const override { return is_near_integral(value_, 1e-4); }
  bool keeps_values() const override { return keeps_pixels(0); }
  Ref<Node> convert_to_kernel_node(Context&) override;
};

// Clamps the colour components of a premultiplied pixel to 0 to alpha.
class ClampToAlphaNode final : public NodeWithChild, InstanceCounted<Type::ClampToAlphaNode> {
 public:
  static constexpr Type kType = Type::ClampToAlphaNode;
  static Ref<Node> append_to_tree(Ref<Node> child, bool allow_reorder);

  explicit ClampToAlphaNode(Ref<Node> child) : NodeWithChild(std::move(child)) {}

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  std::string short_name() const override { return "clamp_to_alpha"; }
  bool may_be_extended_range() const override { return false; }
  int32_t output_depth() const override { return 0; }
  PixelFormat output_format() const override { return child_->output_format(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
};

// Clamps every component to 0 to 1.
class ClampToZeroToOneNode final : public NodeWithChild, InstanceCounted<Type::ClampToZeroToOneNode> {
 public:
  static constexpr Type kType = Type::ClampToZeroToOneNode;
  static Ref<Node> append_to_tree(Ref<Node> child, bool allow_reorder);

  explicit ClampToZeroToOneNode(Ref<Node> child) : NodeWithChild(std::move(child)) {}

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  std::string short_name() const override { return "clamp_to_zero_one"; }
  // A premultiplied value up to 1 can still be larger than alpha.
  bool may_be_extended_range() const override { return !child_->alpha_one() && child_->may_be_extended_range(); }
  int32_t output_depth() const override { return 0; }
  PixelFormat output_format() const override { return child_->output_format(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
};

}  // namespace VL
