#include "graph/nodes/crop-node.h"

#include <algorithm>
#include <cmath>

#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

bool cuts_pixels(const Node& node) {
  const auto* crop = object_cast<CropNode>(is_exact_affine(&node) ? node.child(0) : &node);
  return crop && !crop->is_resampled() && !crop->keeps_whole_pixels();
}

Ref<Node> CropNode::append_to_tree(Ref<Node> child, const LXRect& rect, bool allow_reorder, const LXRect& picture) {
  if (LXRectIsInfinite(rect)) return child;
  if (!LXRectIntersectsRect(rect, child->extent())) return make<FillNode>();
  if (const auto* crop = object_cast<CropNode>(child.get()); crop && !crop->is_resampled() && !cuts_far_corners(*crop))
    return make<CropNode>(adopt_child(*crop), LXRectIntersection(crop->rect(), rect), PixelSpread(),
                          crop->keeps_whole_pixels() ? picture : crop->picture());
  if (const auto* clamp = object_cast<ClampNode>(child.get()); clamp && LXRectContainsRect(clamp->rect(), rect))
    return append_to_tree(adopt_child(*clamp), rect, false, picture);
  // Cut the input of a transform that moves whole pixels, not its output. An edge through pixels that another has cut
  // joins it in any case.
  if (is_exact_affine(child.get()) && (allow_reorder || cuts_pixels(*child))) {
    const Affine m = static_cast<const AffineNode&>(*child).transform(), back = m.inverse();
    return AffineNode::append_to_tree(
        append_to_tree(adopt_child(*child), back.applyToRect(rect), false, back.applyToRect(picture)), m);
  }
  return make<CropNode>(std::move(child), rect, PixelSpread(), picture);
}

LXRect CropNode::cutting(const LXRect& rect, const LXRect& picture) {
  if (LXRectIsInfinite(picture)) return rect;
  constexpr double kSnap = 0.001;
  const LXRect beyond = pixels_around(picture);
  const auto side = [](double from, double to, double start, double end, double below, double above) {
    from = from <= start + kSnap ? std::min(from, below) : from;
    to = to >= end - kSnap ? std::max(to, above) : to;
    return std::pair(from, to - from);
  };
  const auto [x, width] = side(LXRectGetMinX(rect), LXRectGetMaxX(rect), LXRectGetMinX(picture), LXRectGetMaxX(picture),
                               LXRectGetMinX(beyond), LXRectGetMaxX(beyond));
  const auto [y, height] = side(LXRectGetMinY(rect), LXRectGetMaxY(rect), LXRectGetMinY(picture),
                                LXRectGetMaxY(picture), LXRectGetMinY(beyond), LXRectGetMaxY(beyond));
  return {x, y, width, height};
}

namespace {
struct Side {
  double from, to;
};
}  // namespace

// One axis of a crop, with its ends where they leave as much of whole pixels as it leaves of the picture's.
static Side of_whole_pixels(const Side& crop, const Side& picture) {
  const Side left{std::max(crop.from, picture.from), std::min(crop.to, picture.to)};
  if (left.from >= left.to) return crop;
  const auto part_in = [](const Side& s, double pixel) { return std::min(s.to, pixel + 1) - std::max(s.from, pixel); };
  const auto share = [&](double pixel) { return part_in(left, pixel) / part_in(picture, pixel); };
  const double first = std::floor(left.from), last = std::ceil(left.to) - 1;
  if (first == last) return {first, first + share(first)};
  return {first + 1 - share(first), last + share(last)};
}

LXRect CropNode::edge_over_whole_pixels() const {
  if (is_resampled() || keeps_whole_pixels() || LXRectIsInfinite(picture_)) return value_;
  const auto [left, right] = of_whole_pixels({LXRectGetMinX(value_), LXRectGetMaxX(value_)},
                                             {LXRectGetMinX(picture_), LXRectGetMaxX(picture_)});
  const auto [low, high] = of_whole_pixels({LXRectGetMinY(value_), LXRectGetMaxY(value_)},
                                           {LXRectGetMinY(picture_), LXRectGetMaxY(picture_)});
  return {left, low, right - left, high - low};
}

// Far corners are cut only where they are asked for, which must not decide whether a picture is mixed once or twice.
// Nor may rounding, which moves the edges of crops that have joined a little off whole pixels.
LXRect CropNode::seamless() const {
  constexpr double kSnap = 0.001;
  return cuts_far_corners(*this) ? child_->seamless()
                                 : LXRectIntersection(child_->seamless(), LXRectInset(value_, -kSnap, -kSnap));
}

// Half a pixel of the result is many of a picture that is reduced.
LXRect CropNode::reach() const {
  const auto width = [](double spread) { return spread > 0 ? std::max(0.5 / spread, 1.0) : 1; };
  return LXRectInset(extent(), -width(spread_.x), -width(spread_.y));
}

// What is read evenly lies up to a pixel nearer to the edge, if it lies beside one that has faded.
static LXRect region_read_evenly(const LXRect& r, const LXRect& pixels) {
  return LXRectContainsRect(LXRectInset(pixels, 1.5, 1.5), r) ? r : LXRectInset(r, -1, -1);
}

LXRect CropNode::roi_of_child(const LXRect& r, int32_t) const {
  if (is_warp()) return region_read_evenly(r, value_);
  const LXRect inside = LXRectIntersection(r, value_);
  return LXRectIsEmpty(inside) ? LXRectIntersection(r, reach()) : inside;
}

void CropNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  RectNode::add_args_to_hash(hash, frame);
  hash.add(spread_);
  hash.add(picture_);
}

void CropNode::add_to_kernel_hash(XXHashHelper& hash) const {
  RectNode::add_to_kernel_hash(hash);
  hash.add(static_cast<uint32_t>(is_resampled() + (spread_ == kRestored) + 2 * is_warp()));
}

bool CropNode::is_identity() const {
  if (is_resampled()) return false;
  const LXRect asked = roi();
  return !LXRectIsInfinite(asked) && LXRectContainsRect(LXRectInset(value_, -0.01, -0.01), asked);
}

Ref<Node> CropNode::restoring_kernel_node() const {
  const auto v = [](double x) { return static_cast<float>(x); };
  const auto part = [](double missing) { return static_cast<float>(std::max(missing, 0.0)); };
  constexpr double kNext = 1.5;  // from a side to the middle of the second pixel
  const auto next = make<Vector>(v(LXRectGetMinX(value_) + kNext), v(LXRectGetMinY(value_) + kNext),
                                 v(LXRectGetMaxX(value_) - kNext), v(LXRectGetMaxY(value_) - kNext));
  const auto missing = make<Vector>(
      part(LXRectGetMinX(picture_) - LXRectGetMinX(value_)), part(LXRectGetMinY(picture_) - LXRectGetMinY(value_)),
      part(LXRectGetMaxX(value_) - LXRectGetMaxX(picture_)), part(LXRectGetMaxY(value_) - LXRectGetMaxY(picture_)));
  if (!is_warp()) return color_kernel(_vl_restore, *this, {next, missing});
  return make<WarpKernelNode>(_vl_evenly, ObjectArray{next, missing, child_}, extent(),
                              [rect = value_](int32_t, const LXRect& r) { return region_read_evenly(r, rect); });
}

Ref<Node> CropNode::convert_to_kernel_node(Context&) {
  if (spread_ == kRestored || spread_ == kEvenly) return restoring_kernel_node();
  const PixelSpread pixel = is_resampled() ? spread_ : PixelSpread{1, 1};
  const auto v = [](double x) { return static_cast<float>(x); };
  // Pixels that are sampled without interpolation begin a little early, as _vl_nearest says.
  const double early = spread_ == kSharp ? 0.0005 : 0;
  const LXRect edge = LXRectOffset(edge_over_whole_pixels(), -early, -early);
  // Distances from the edges, half a pixel out: the kernel fades the pixels that an edge cuts.
  const auto ends = make<Vector>(v(0.5 - LXRectGetMinX(edge) * pixel.x), v(0.5 - LXRectGetMinY(edge) * pixel.y),
                                 v(LXRectGetMaxX(edge) * pixel.x + 0.5), v(LXRectGetMaxY(edge) * pixel.y + 0.5));
  const auto most = make<Vector>(v(std::min(edge.width * pixel.x, 1.0)), v(std::min(edge.height * pixel.y, 1.0)));
  if (!is_resampled()) return color_kernel(_vl_crop, *this, {ends, most});
  return color_kernel(_vl_edge, *this, {ends, most, make<Vector>(v(pixel.x), v(pixel.y))});
}

}  // namespace VL
