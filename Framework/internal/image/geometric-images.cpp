#include "image/geometric-images.h"

#include <algorithm>
#include <cmath>

#include "core/hash.h"
#include "core/print.h"
#include "core/settings.h"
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

// The image as a transform that mixes pixels, or null. One that follows mixes them in its place.
const AffineImage* AffineImage::mixing(const Image& image) {
  const Image* i = &image;
  while (i->type() == Type::SetPropsImage || i->type() == Type::TagColorSpaceImage) i = i->child(0);
  const auto* affine = object_cast<AffineImage>(i);
  return affine && affine->mixes_ ? affine : nullptr;
}

// Where whole pixels end up on whole ones but for some noise, such as that of a quarter turn's cosine, they do so
// exactly.
static Affine without_noise(const Affine& m, double noise) {
  const auto whole = [](double v) { return std::round(v) + 0.0; };  // none is a negative 0
  const Affine exact(whole(m.a), whole(m.b), whole(m.c), whole(m.d), whole(m.tx), whole(m.ty));
  const bool keepsPixels =
      exact.isOrientationWithIntegralTranslation() && std::fabs(exact.a * exact.d - exact.b * exact.c) == 1;
  return keepsPixels && (m * exact.inverse()).isNearIdentity(noise) ? exact : m;
}

// Nobody reads between pixels that are only moved.
static LXRect edge_for(const Image& image, bool isMoved) {
  return isMoved && image.fades_at_edge() ? image.extent() : image.edge();
}

AffineImage::AffineImage(Ref<Image> child, const Affine& m, Quality quality)
    : ImageWithChild(std::move(child)),
      transform_(without_noise(m, 1e-6)),
      mixes_(!keeps_pixels() || mixing(*child_)),
      childEdge_(edge_for(*child_, keeps_pixels() || mixing(*child_))),
      extent_(transform_.applyToRect(childEdge_)),
      quality_(quality) {
  sourcePassthrough_ &= keeps_pixels();
  unfaded_ = transform_.applyToRect(unfaded_);
  picture_ = transform_.applyToRect(picture_);
  fadesAtEdge_ |= !keeps_pixels();
  slantsAtEdge_ |= !transform_.isAxisAligned();
  make_digests();
}

// With the neighbours of those pixels that it mixes. Reductions begin by halves, whose pixels are up to 0.87 of the
// result's: one on each side is read, and all of those in which the region ends.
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

void AffineImage::print_for_graph_core(FILE* f) const { print_for_graphviz(f, {}); }

void AffineImage::print_for_graphviz(FILE* f, const NodeText& how) const {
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

// Where the whole source would have been, if the node is that of a smaller one.
static Ref<Node> placed(Ref<Node> node, const Image& image) {
  const RasterImage* source = source_of_colors(image);
  const LeafNode* small = source ? LeafNode::below(*node) : nullptr;
  if (!small || !small->halvings()) return node;
  const auto side = static_cast<double>(small->halvings().side());
  const double origin = small->halvings().origin();
  return make<AffineNode>(std::move(node), Affine(side, 0, 0, side, origin, origin));
}

// Transforms that follow one another mix the pixels of the picture below them once.
Ref<Node> AffineImage::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                         int32_t useCount) const {
  const AffineImage* below = keeps_pixels() || quality_ == Quality::Pixels ? nullptr : mixing(*child_);
  if (!below) return ImageWithChild::render_graph_core(context, nodes, regions, useCount);
  Affine joined = transform_;
  const Image* picture = child_.get();
  for (; below; below = mixing(*picture)) {
    joined = below->transform_ * joined;
    picture = below->child_.get();
  }
  Ref<Node> node = nodes.node_of(*picture);
  if (nodes.node_of(*child_)->isMultiUse()) node->setMultiUse();  // the transform below reads it for others
  return transformed(std::move(node), *picture, without_noise(joined, 1e-5), context, regions);
}

Ref<Node> AffineImage::append_node(Ref<Node> child, Context& context, const RegionMap& regions, int32_t) const {
  return transformed(std::move(child), *child_, transform_, context, regions);
}

Ref<Node> AffineImage::transformed(Ref<Node> node, const Image& image, const Affine& m, Context& context,
                                   const RegionMap& regions) const {
  if (node->type() == Type::FillNode) return node;
  node = placed(std::move(node), image);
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

// One that ends between pixels fades at its edge. What drew as much of its own edge pixels as they show must not fade
// there again, so sides that aren't cut lie beyond those.
LXRect CropImage::extent() const {
  const LXRect whole = ImageWithChild::extent();
  if (child_->fades_at_edge() || LXRectIntegral(value_) == value_) return LXRectIntersection(whole, value_);
  return LXRectIntersection(pixels_around(whole), CropNode::cutting(value_, whole));
}

bool CropImage::alpha_one() const {
  return LXRectContainsRect(ImageWithChild::extent(), value_) && LXRectEqualToRect(LXRectIntegral(value_), value_) &&
         childAlphaOne_;
}

void CropImage::print_for_graph_core(FILE* f) const {
  fprintf(f, "crop ");
  fprintf(f, value_);
}

Ref<Node> CropImage::append_node(Ref<Node> child, Context&, const RegionMap& regions, int32_t useCount) const {
  const LXRect asked = union_roi(regions);
  if (LXRectIsEmpty(asked)) return make<FillNode>();
  // One that cuts nothing that is asked for isn't needed. An edge between pixels also says where the picture may be
  // computed between them, which the region must not decide.
  const bool keepsPixels = LXRectIntegral(value_) == value_;
  // A crop within a clamped rectangle needs none of the pixels that repeat.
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
  unfaded_ = LXRectInfinite;
}

void ClampImage::print_for_graph_core(FILE* f) const {
  fprintf(f, "clampRect ");
  fprintf(f, value_);
}

// The rectangle with sides that end less than a pixel beyond the last whole ones of the picture moved there: pixels
// that are only partly the picture's would fade all that repeats them.
static LXRect repeating(const LXRect& rect, const Image& image) {
  const LXRect picture = image.extent();
  const LXRect whole = image.whole_pixels(), all = pixels_around(picture);
  if (LXRectIsInfinite(picture) || LXRectIsEmpty(whole) || LXRectEqualToRect(whole, all)) return rect;
  const auto side = [](double from, double to, double start, double end, double first, double last) {
    if (from < start && from > std::min(first, start - 1 + 2 * kSnap) - kSnap) from = start;
    if (to > end && to < std::max(last, end + 1 - 2 * kSnap) + kSnap) to = end;
    return std::pair(from, to - from);
  };
  const auto [x, width] = side(LXRectGetMinX(rect), LXRectGetMaxX(rect), LXRectGetMinX(whole), LXRectGetMaxX(whole),
                               LXRectGetMinX(all), LXRectGetMaxX(all));
  const auto [y, height] = side(LXRectGetMinY(rect), LXRectGetMaxY(rect), LXRectGetMinY(whole), LXRectGetMaxY(whole),
                                LXRectGetMinY(all), LXRectGetMaxY(all));
  return {x, y, width, height};
}

LXRect ClampImage::roi_of_child(const LXRect& r, int32_t) const {
  return ClampNode::adjust_roi_for_clamp_rect(r, repeating(value_, *child_));
}

// Of a source that was read smaller, the outermost pixels are its edge's alone. Transforms that follow are one with
// that which makes it as large as it was.
static Ref<Node> clamped_smaller(const Ref<Node>& node, const Image& image) {
  const Ref<Node> whole = placed(node, image);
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

void ClampToAlphaImage::print_for_graph_core(FILE* f) const { fprintf(f, "clamp_to_alpha"); }

Ref<Node> ClampToAlphaImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return ClampToAlphaNode::append_to_tree(std::move(child), render_graph_allow_reorder());
}

}  // namespace VL
