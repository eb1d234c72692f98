#include "graph/nodes/affine-node.h"

#include <cmath>

#include "core/print.h"
#include "graph/append.h"
#include "graph/nodes/between-pixels.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/reduction.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

Ref<Node> AffineNode::append_to_tree(Ref<Node> child, const Affine& m) {
  if (m.isIdentity() || child->type() == Type::FillNode) return child;
  const auto* below = object_cast<AffineNode>(child.get());
  // A shared node that resamples is rendered once, and each parent only moves its pixels. So a transform that moves
  // whole pixels isn't merged with it.
  const bool staysShared = below && below->isMultiUse() && !below->exact() && m.isOrientationWithIntegralTranslation();
  if (!below || staysShared) return make<AffineNode>(std::move(child), m);
  const Affine both = below->transform() * m;
  Ref<Node> source = adopt_child(*below);
  return both.isNearIdentity(1e-5) ? source : make<AffineNode>(std::move(source), both);
}

static PixelSpread spread_of(const Affine& m) {
  const Affine back = m.inverse();
  return {1 / std::hypot(back.a, back.c), 1 / std::hypot(back.b, back.d)};
}

Ref<Node> AffineNode::resample(Ref<Node> child, const Affine& m, const Frame& frame, bool highQuality) {
  if (m.isIdentity() || child->type() == Type::FillNode) return child;
  if (m.isOrientationWithIntegralTranslation()) return append_to_tree(std::move(child), m);
  // Merge with transforms below that only move whole pixels, or that scale a source of reduced size back.
  child = as_if_unshared(std::move(child));
  Affine rest = m;
  LXRect edge = frame.edge;
  LXPoint origin{};
  for (const AffineNode* affine; (affine = object_cast<AffineNode>(child.get())) && (frame.isSource || affine->exact());
       child = adopt_child(*affine)) {
    const Affine back = affine->transform().inverse();
    rest = affine->transform() * rest;
    edge = back.applyToRect(edge);
    origin = LXPointApplyAffineTransform(origin, back);
  }
  // Halving pairs a source's pixels from the first one in memory, also if it was decoded at a reduced size.
  if (frame.isSource) {
    const LeafNode* source = LeafNode::below(child->type() == Type::ClampNode ? *child->child(0) : *child);
    const double first = source && source->halvings() ? Halvings::kMargin : 0;
    origin = {first, first};
  }
  // Remove rounding noise, so that pixels also stay whole for transforms above.
  if (rest.isNearIdentity(1e-6)) rest = Affine();
  // The source may have been decoded at just the size that is needed.
  if (rest.isOrientationWithIntegralTranslation())
    return append_to_tree(CropNode::append_to_tree(std::move(child), edge, false), rest);

  const LXRect seen = rest.inverse().applyToRect(LXRectInset(frame.asked, kSnap, kSnap));
  const bool shows = !LXRectContainsRect(edge, seen);
  // If pixels keep their size, interpolation with the transparent border of a source fades the edge as a crop would.
  const PixelSpread spread = spread_of(rest);
  const auto keeps = [](double size) { return std::fabs(size - 1) < 0.01; };
  if (shows && keeps(spread.x) && keeps(spread.y) && child->has_transparent_border())
    return make<AffineNode>(std::move(child), rest);
  // With nearest sampling the edge is as sharp as the pixels. That also holds if they are stored for several readers.
  const bool sharp = is_sampled_nearest(child.get());
  if (sharp && !is_image_type(child->type())) child = sampled_nearest(std::move(child));
  child = within_edge(std::move(child), edge);
  if (highQuality && !sharp) child = halved(std::move(child), origin, rest, edge);
  if (shows && !LXRectIsInfinite(edge))
    child = make<CropNode>(std::move(child), edge, sharp ? kSharp : spread_of(rest));
  return make<AffineNode>(std::move(child), rest);
}

void AffineNode::print_for_graph_core(FILE* f, const NodeText& how) const {
  const Affine& m = value_;
  if (how.compact)
    fprintf(f, "affine [%g %g %g %g %g %g]", m.a, m.b, m.c, m.d, m.tx, m.ty);
  else
    fprintf(f, "affine \n%g  %g  %g\n%g  %g  %g", m.a, m.b, m.tx, m.c, m.d, m.ty);
}

LXRect AffineNode::transformed_unclamped(const Affine& m, const LXRect& extent, const LXRect& unclamped) {
  const LXRect part = m.applyToRect(unclamped);
  const bool repeats = LXRectIsInfinite(extent) && !LXRectIsInfinite(part);
  if (!repeats || m.isOrientationWithIntegralTranslation()) return part;
  // After downscaling, a pixel at the edge is an average of pixels on both sides of it, and not a repeated one.
  return pixels_around(reduces(m) ? LXRectInset(part, -1, -1) : part);
}

LXRect AffineNode::extent_unclamped() const {
  return value_.isAxisAligned() ? transformed_unclamped(value_, child_->extent(), child_->extent_unclamped())
                                : extent();
}

bool AffineNode::alpha_one() const {
  if (!child_->alpha_one()) return false;
  const LXRect e = extent();
  // Fractional or slanted edges have partly transparent pixels.
  return LXRectIsInfinite(e) || (value_.isAxisAligned() && is_near_integral(e, 1e-5));
}

Ref<Node> AffineNode::convert_to_kernel_node(Context&) {
  const Affine i = value_.inverse();
  const auto v = [](double x) { return static_cast<float>(x); };
  ObjectArray arguments{make<Vector>(v(i.a), v(i.c), v(i.tx), 0.f), make<Vector>(v(i.b), v(i.d), v(i.ty), 0.f), child_};
  return make<WarpKernelNode>(_vl_affine, std::move(arguments), extent(),
                              [i](int32_t, const LXRect& r) { return i.applyToRect(r); });
}

}  // namespace VL
