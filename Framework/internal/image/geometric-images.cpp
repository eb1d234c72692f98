#include "image/geometric-images.h"

#include <algorithm>
#include <cmath>

#include "core/hash.h"
#include "core/print.h"
#include "core/settings.h"
#include "core/sides.h"
#include "device/context.h"
#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/between-pixels.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/noop-node.h"
#include "image/image-to-node-map.h"
#include "image/raster-image.h"
#include "image/smaller-sources.h"

namespace VL {

// Returns the image as a transform that resamples, or null. A transform above it takes over its resampling.
const AffineImage* AffineImage::as_resampling(const Image& image) {
  const Image* i = &image;
  while (i->type() == Type::SetPropsImage || i->type() == Type::TagColorSpaceImage) i = i->child(0);
  const auto* affine = object_cast<AffineImage>(i);
  return affine && affine->resamples_ ? affine : nullptr;
}

// Rounds a transform that maps pixels to pixels except for numeric noise, such as that of a quarter turn's cosine.
static Affine without_noise(const Affine& m, double noise) {
  const auto whole = [](double v) { return std::round(v) + 0.0; };  // turns -0 into 0
  const Affine exact(whole(m.a), whole(m.b), whole(m.c), whole(m.d), whole(m.tx), whole(m.ty));
  const bool keepsPixels =
      exact.isOrientationWithIntegralTranslation() && std::fabs(exact.a * exact.d - exact.b * exact.c) == 1;
  return keepsPixels && (m * exact.inverse()).isNearIdentity(noise) ? exact : m;
}

// The edge for resampling. If the transform only moves whole pixels, nothing is interpolated, and the extent will do.
static LXRect edge_for(const Image& image, bool isMoved) {
  return isMoved && image.fades_at_edge() ? image.extent() : image.edge();
}

AffineImage::AffineImage(Ref<Image> child, const Affine& m, Quality quality)
    : ImageWithChild(std::move(child)),
      transform_(without_noise(m, 1e-6)),
      resamples_(!keeps_pixels() || as_resampling(*child_)),
      childEdge_(edge_for(*child_, keeps_pixels() || as_resampling(*child_))),
      extent_(transform_.applyToRect(childEdge_)),
      quality_(quality) {
  sourcePassthrough_ &= keeps_pixels();
  coveredArea_ = transform_.applyToRect(coveredArea_);
  picture_ = transform_.applyToRect(picture_);
  fadesAtEdge_ |= !keeps_pixels();
  slantsAtEdge_ |= !transform_.isAxisAligned();
  make_digests();
}

// Includes the neighbours that interpolation reads. Downscaling first halves the image, and then interpolates pixels
// that are up to 0.87 output pixels wide. It reads up to 1.5 of those on each side.
LXRect AffineImage::roi_of_child(const LXRect& r, int32_t) const {
  const Affine &m = transform_, back = m.inverse();
  if (m.isOrientationWithIntegralTranslation()) return back.applyToRect(r);
  constexpr double kHalfPixel = 0.499, kHalves = 1.31;
  const bool halves = std::min(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) < 0.999;
  const LXRect read = halves ? back.applyToRect(LXRectInset(r, -kHalves, -kHalves))
                             : LXRectInset(back.applyToRect(r), -kHalfPixel, -kHalfPixel);
  return region_within_edge(read, childEdge_);
}

LXRect AffineImage::extent_unclamped() const {
  return LXRectIsInfinite(extent_) && transform_.isAxisAligned()
             ? AffineNode::transformed_unclamped(transform_, ImageWithChild::extent(),
                                                 ImageWithChild::extent_unclamped())
             : extent_;
}

bool AffineImage::alpha_one() const {
  if (!childAlphaOne_) return false;
  return LXRectIsInfinite(extent_) || (transform_.isAxisAligned() && is_near_integral(extent_, 1e-5));
}

PixelFormat AffineImage::output_format() const {
  return LXRectIsInfinite(ImageWithChild::extent()) || transform_.isAxisAligned() ? childFormat_ : kVLFormatNil;
}

void AffineImage::add_args_to_hash(XXHashHelper& hash) const {
  hash.add(transform_);
  hash.add(static_cast<int32_t>(quality_));
}

void AffineImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  const Affine& m = transform_;
  fprintf(f, "affine %s", quality_ == Quality::High ? "hiQ " : quality_ == Quality::Low ? "loQ " : "");
  if (how.compact)
    fprintf(f, "[%g %g %g %g %g %g]", m.a, m.b, m.c, m.d, m.tx, m.ty);
  else
    fprintf(f, "\n%g  %g  %g\n%g  %g  %g", m.a, m.b, m.tx, m.c, m.d, m.ty);
}

bool AffineImage::is_high_quality(const Context& context) const {
  return quality_ == Quality::High || (quality_ == Quality::Context && context.downsampleQuality());
}

// If the source was decoded at a reduced size, scales the node back to the source's coordinates.
static Ref<Node> at_full_size(Ref<Node> node, const Image& image) {
  const LeafNode* small = has_colors_of_source(image) ? LeafNode::below(*node) : nullptr;
  if (!small || !small->halvings()) return node;
  const auto side = static_cast<double>(small->halvings().side());
  const double origin = small->halvings().origin();
  return make<AffineNode>(std::move(node), Affine(side, 0, 0, side, origin, origin));
}

// Consecutive transforms are multiplied, so that pixels are resampled only once.
Ref<Node> AffineImage::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                         int32_t useCount) const {
  const AffineImage* below = keeps_pixels() || quality_ == Quality::Pixels ? nullptr : as_resampling(*child_);
  if (!below) return ImageWithChild::render_graph_core(context, nodes, regions, useCount);
  Affine joined = transform_;
  const Image* picture = child_.get();
  for (; below; below = as_resampling(*picture)) {
    joined = below->transform_ * joined;
    picture = below->child_.get();
  }
  Ref<Node> node = nodes.node_of(*picture);
  // Other images read the node through the transform below.
  if (nodes.node_of(*child_)->isMultiUse()) node->setMultiUse();
  return transformed(std::move(node), *picture, without_noise(joined, 1e-5), context, regions);
}

Ref<Node> AffineImage::append_node(Ref<Node> child, Context& context, const RegionMap& regions, int32_t) const {
  return transformed(std::move(child), *child_, transform_, context, regions);
}

Ref<Node> AffineImage::transformed(Ref<Node> node, const Image& image, const Affine& m, Context& context,
                                   const RegionMap& regions) const {
  if (node->type() == Type::FillNode) return node;
  node = at_full_size(std::move(node), image);
  if (quality_ == Quality::Pixels) return AffineNode::append_to_tree(std::move(node), m);
  const LXRect asked = union_roi(regions);
  return AffineNode::resample(std::move(node), m,
                              {.edge = edge_for(image, m.isOrientationWithIntegralTranslation()),
                               .asked = asked,
                               .isSource = comes_smaller(image) || below_clamp_of_source(image)},
                              is_high_quality(context));
}

CropImage::CropImage(Ref<Image> child, const LXRect& rect) : SameColorsImage(std::move(child), rect, true) {
  fadesAtEdge_ |= LXRectIntegral(rect) != rect;
  slantsAtEdge_ &= !LXRectContainsRect(LXRectInset(ImageWithChild::extent(), kSnap, kSnap), rect);
  picture_ = LXRectInfinite;
}

// A crop that ends between pixels gives its outermost pixels partial coverage. If the child has already drawn its edge
// in this way, that must not fade twice: sides that cut nothing off are moved out to whole pixels.
LXRect CropImage::extent() const {
  const LXRect whole = ImageWithChild::extent();
  if (child_->fades_at_edge() || LXRectIntegral(value_) == value_) return LXRectIntersection(whole, value_);
  return LXRectIntersection(pixels_around(whole), CropNode::cutting(value_, whole));
}

bool CropImage::alpha_one() const {
  return LXRectContainsRect(ImageWithChild::extent(), value_) && LXRectEqualToRect(LXRectIntegral(value_), value_) &&
         childAlphaOne_;
}

void CropImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "crop ");
  fprintf(f, value_);
}

Ref<Node> CropImage::append_node(Ref<Node> child, Context&, const RegionMap& regions, int32_t useCount) const {
  const LXRect asked = union_roi(regions);
  if (LXRectIsEmpty(asked)) return make<FillNode>();
  // A crop on whole pixels isn't needed if it contains the region of interest. One between pixels stays, because it
  // also decides where its input may be resampled without an intermediate, and that must not depend on the region.
  const bool keepsPixels = LXRectIntegral(value_) == value_;
  // A crop within the clamped rectangle shows none of the repeated pixels, so it can skip the clamp.
  if (const auto* clamp = object_cast<ClampNode>(child.get());
      clamp && keepsPixels && LXRectContainsRect(clamp->rect(), value_))
    child = adopt_child(*clamp);
  if (keepsPixels && LXRectContainsRect(extent(), asked) && !VL_GRAPH_FORCE_CROP()) return child;
  const LXRect whole = ImageWithChild::extent();
  return CropNode::append_to_tree(std::move(child), CropNode::cutting(value_, whole), useCount < 2);
}

ClampImage::ClampImage(Ref<Image> child, const LXRect& rect, const LXRect& picture)
    : SameColorsImage(std::move(child), rect, true) {
  picture_ = picture;
  fadesAtEdge_ = slantsAtEdge_ = false;
  coveredArea_ = LXRectInfinite;
}

void ClampImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "clampRect ");
  fprintf(f, value_);
}

// The clamp rectangle without the partly covered pixels at the image's edge: repeated, they would make all surroundings
// translucent. Only sides less than a pixel beyond the fully covered ones are moved.
static LXRect repeating(const LXRect& rect, const Image& image) {
  const LXRect picture = image.extent();
  const LXRect whole = image.whole_pixels(), all = pixels_around(picture);
  if (LXRectIsInfinite(picture) || LXRectIsEmpty(whole) || LXRectEqualToRect(whole, all)) return rect;
  const auto side = [](Side clamp, Side whole, Side all) -> Side {
    if (clamp.to <= whole.from || clamp.from >= whole.to) return clamp;  // covers no whole pixel
    if (clamp.from < whole.from && clamp.from > std::min(all.from, whole.from - 1 + 2 * kSnap) - kSnap)
      clamp.from = whole.from;
    if (clamp.to > whole.to && clamp.to < std::max(all.to, whole.to + 1 - 2 * kSnap) + kSnap) clamp.to = whole.to;
    return clamp;
  };
  return by_sides(side, rect, whole, all);
}

LXRect ClampImage::roi_of_child(const LXRect& r, int32_t) const {
  return ClampNode::adjust_roi_for_clamp_rect(r, repeating(value_, *child_));
}

// Clamps a source that was decoded at a reduced size before it is scaled back, since its outermost pixels belong to the
// source's edge alone. Transforms above can then be merged with that scaling. Null for other nodes.
static Ref<Node> clamped_smaller(const Ref<Node>& node, const Image& image) {
  const Ref<Node> whole = at_full_size(node, image);
  const auto* affine = object_cast<AffineNode>(whole.get());
  const LeafNode* source = affine ? LeafNode::below(*affine->child(0)) : nullptr;
  if (!source || !source->halvings()) return nullptr;
  return make<AffineNode>(ClampNode::append_to_tree(Ref<Node>(affine->child(0)), source->extent_unclamped()),
                          affine->transform());
}

Ref<Node> ClampImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t useCount) const {
  if (child->type() == Type::FillNode) return child;
  if (below_clamp_of_source(*this))
    if (Ref<Node> smaller = clamped_smaller(child, *child_)) return smaller;
  Ref<Node> node = ClampNode::append_to_tree(std::move(child), repeating(value_, *child_));
  return useCount < 2 ? node : NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::MultiUse);
}

void ClampToAlphaImage::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "clamp_to_alpha"); }

Ref<Node> ClampToAlphaImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return ClampToAlphaNode::append_to_tree(std::move(child), render_graph_allow_reorder());
}

}  // namespace VL
