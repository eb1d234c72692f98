#include "graph/nodes/crop-node.h"

#include <algorithm>
#include <cmath>

#include "core/sides.h"
#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

bool cuts_pixels(const Node& node) {
  const auto* crop = object_cast<CropNode>(is_exact_affine(&node) ? node.child(0) : &node);
  return crop && !crop->is_resampled() && !crop->keeps_whole_pixels();
}

Ref<Node> CropNode::append_to_tree(Ref<Node> child, const LXRect& rect, bool allow_reorder) {
  if (LXRectIsInfinite(rect)) return child;
  if (!LXRectIntersectsRect(rect, child->extent())) return make<FillNode>();
  if (const auto* crop = object_cast<CropNode>(child.get()); crop && !crop->is_resampled())
    return make<CropNode>(adopt_child(*crop), LXRectIntersection(crop->rect(), rect));
  // Crop the input of a transform that moves whole pixels, not its output. If there is a crop below that made pixels
  // partly transparent, the two must be merged, or pixels would fade twice.
  if (is_exact_affine(child.get()) && (allow_reorder || cuts_pixels(*child))) {
    const Affine m = static_cast<const AffineNode&>(*child).transform(), back = m.inverse();
    return AffineNode::append_to_tree(append_to_tree(adopt_child(*child), back.applyToRect(rect), false), m);
  }
  return make<CropNode>(std::move(child), rect);
}

LXRect CropNode::cutting(const LXRect& rect, const LXRect& picture) {
  if (LXRectIsInfinite(picture)) return rect;
  const auto side = [](Side cut, Side own, Side beyond) -> Side {
    // A side that leaves almost nothing of the outermost pixel counts as cutting it off.
    if (cut.from <= own.from + kSnap && std::floor(cut.from + kSnap) <= beyond.from)
      cut.from = std::min(cut.from, beyond.from);
    if (cut.to >= own.to - kSnap && std::ceil(cut.to - kSnap) >= beyond.to) cut.to = std::max(cut.to, beyond.to);
    return cut;
  };
  return by_sides(side, rect, picture, pixels_around(picture));
}

// With a tolerance, because merged crops may be a little off whole pixels by rounding.
LXRect CropNode::seamless() const {
  return LXRectIntersection(child_->seamless(), LXRectInset(value_, -kSnap, -kSnap));
}

// If the image is downscaled, half an output pixel is several pixels of the image.
LXRect CropNode::reach() const {
  const auto width = [](double spread) { return spread > 0 ? std::max(0.5 / spread, 1.0) : 1; };
  return LXRectInset(extent(), -width(spread_.x), -width(spread_.y));
}

LXRect CropNode::roi_of_child(const LXRect& r, int32_t) const {
  const LXRect inside = LXRectIntersection(r, value_);
  return LXRectIsEmpty(inside) ? LXRectIntersection(r, reach()) : inside;
}

void CropNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  RectNode::add_args_to_hash(hash, frame);
  hash.add(spread_);
}

void CropNode::add_to_kernel_hash(XXHashHelper& hash) const {
  RectNode::add_to_kernel_hash(hash);
  hash.add(static_cast<uint32_t>(is_resampled()));
}

Ref<Node> CropNode::convert_to_kernel_node(Context&) {
  const PixelSpread pixel = is_resampled() ? spread_ : PixelSpread{1, 1};
  const auto v = [](double x) { return static_cast<float>(x); };
  // With nearest sampling pixels begin a little early, see _vl_nearest.
  const double early = spread_ == kSharp ? 0.0005 : 0;
  const LXRect edge = LXRectOffset(value_, -early, -early);
  // Distances from the edges, half a pixel out: the kernel fades the pixels that an edge cuts.
  const auto ends = make<Vector>(v(0.5 - LXRectGetMinX(edge) * pixel.x), v(0.5 - LXRectGetMinY(edge) * pixel.y),
                                 v(LXRectGetMaxX(edge) * pixel.x + 0.5), v(LXRectGetMaxY(edge) * pixel.y + 0.5));
  const auto most = make<Vector>(v(std::min(edge.width * pixel.x, 1.0)), v(std::min(edge.height * pixel.y, 1.0)));
  if (!is_resampled()) return color_kernel(_vl_crop, *this, {ends, most});
  return color_kernel(_vl_edge, *this, {ends, most, make<Vector>(v(pixel.x), v(pixel.y))});
}

}  // namespace VL
