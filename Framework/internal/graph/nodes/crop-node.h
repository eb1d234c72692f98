// Keeps a rectangle of its child.
#pragma once
#include "graph/nodes/rect-node.h"

namespace VL {

// Of a picture that is resampled: how many pixels of the result one pixel across and one up become. 0 where whole
// pixels stay.
struct PixelSpread {
  double x = 0, y = 0;
  bool operator==(const PixelSpread&) const = default;
};
// Of what is sampled without interpolation: a pixel shows or it doesn't.
inline constexpr PixelSpread kSharp{1e6, 1e6};

class CropNode final : public RectNode<Type::CropNode> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, const LXRect&, bool allow_reorder);
  // The rectangle with those sides further out that cut nothing off the picture: what fades at the picture's own edge
  // has faded there.
  static LXRect cutting(const LXRect&, const LXRect& picture);

  CropNode(Ref<Node> child, const LXRect& rect, PixelSpread spread = {})
      : RectNode(std::move(child), rect), spread_(spread) {}

  const PixelSpread& spread() const { return spread_; }
  bool is_resampled() const { return spread_ != PixelSpread(); }
  // Every pixel is either as it was or clear.
  bool keeps_whole_pixels() const { return !is_resampled() && LXRectEqualToRect(LXRectIntegral(value_), value_); }

  std::string short_name() const override { return is_resampled() ? "edge" : "crop"; }
  bool keeps_pixels(int32_t) const override { return true; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  void add_to_kernel_hash(XXHashHelper&) const override;
  LXRect roi_of_child(const LXRect&, int32_t) const override;
  // Where something shows of it to those who read between its pixels: the outermost ones fade beyond its edge.
  LXRect reach() const;
  LXRect extent() const override { return LXRectIntersection(child_->extent(), value_); }
  LXRect extent_unclamped() const override { return extent(); }
  LXRect seamless() const override;
  bool clear_is_colorless() const override { return true; }
  bool is_identity() const override;  // once the regions are known
  bool keeps_values() const override { return keeps_whole_pixels(); }
  bool is_rgb_invariant(int32_t channels) const override { return channels & 2; }
  bool output_is_rg() const override { return !cuts_color() && RectNode::output_is_rg(); }
  bool output_is_r() const override { return !cuts_color() && RectNode::output_is_r(); }
  Ref<Node> convert_to_kernel_node(Context&) override;

 private:
  // A piece of a colour is clear around, even if it has no blue, and one or two channels can't hold that.
  bool cuts_color() const { return child_->type() == Type::FillNode; }

  const PixelSpread spread_;
};

// Whether a crop has made pixels fade at its edge, perhaps below a transform that keeps pixels. Another would join it.
bool cuts_pixels(const Node&);

}  // namespace VL
