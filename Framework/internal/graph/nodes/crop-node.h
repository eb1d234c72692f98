// Keeps a rectangle of its child.
#pragma once
#include "graph/nodes/rect-node.h"

namespace VL {

// For a crop below a transform: the width and height of one of its pixels in output pixels. 0 if the image isn't
// resampled.
struct PixelSpread {
  double x = 0, y = 0;
  bool operator==(const PixelSpread&) const = default;
};
// For nearest sampling: the edge is sharp, each output pixel shows or it doesn't.
inline constexpr PixelSpread kSharp{1e6, 1e6};

class CropNode final : public RectNode<Type::CropNode> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, const LXRect&, bool allow_reorder);
  // The rectangle with those sides moved outwards that cut nothing off the picture. The picture's own edge pixels have
  // their partial coverage already: a moved photo whose edge alpha is 0.5 would get 0.25.
  static LXRect cutting(const LXRect&, const LXRect& picture);

  CropNode(Ref<Node> child, const LXRect& rect, PixelSpread spread = {})
      : RectNode(std::move(child), rect), spread_(spread) {}

  const PixelSpread& spread() const { return spread_; }
  bool is_resampled() const { return spread_ != PixelSpread(); }
  // Whether every pixel is either unchanged or transparent.
  bool keeps_whole_pixels() const { return !is_resampled() && LXRectEqualToRect(LXRectIntegral(value_), value_); }

  std::string short_name() const override { return is_resampled() ? "edge" : "crop"; }
  bool keeps_pixels(int32_t) const override { return true; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  void add_to_kernel_hash(XXHashHelper&) const override;
  LXRect roi_of_child(const LXRect&, int32_t) const override;
  // The area in which something shows if the crop is resampled: its outermost pixels fade beyond its edge.
  LXRect reach() const;
  LXRect extent() const override { return LXRectIntersection(child_->extent(), value_); }
  LXRect extent_unclamped() const override { return extent(); }
  LXRect seamless() const override;
  bool clear_is_colorless() const override { return true; }
  bool keeps_values() const override { return keeps_whole_pixels(); }
  bool is_rgb_invariant(int32_t channels) const override { return channels & 2; }
  bool output_is_rg() const override { return !cuts_color() && RectNode::output_is_rg(); }
  bool output_is_r() const override { return !cuts_color() && RectNode::output_is_r(); }
  Ref<Node> convert_to_kernel_node(Context&) override;

 private:
  // A cropped fill is transparent outside, which formats of one or two channels can't hold.
  bool cuts_color() const { return child_->type() == Type::FillNode; }

  const PixelSpread spread_;
};

// Whether a crop made pixels at its edge partly transparent, perhaps below a transform that moves whole pixels. Another
// crop is merged with it.
bool cuts_pixels(const Node&);

}  // namespace VL
