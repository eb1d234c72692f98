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

Ref<Node> AffineNode::append_to_tree(Ref<Node> child, const Affine& m, bool force) {
  if (!force && (m.isIdentity() || child->type() == Type::FillNode)) return child;
  const auto* below = object_cast<AffineNode>(child.get());
  // What others read too is turned once, and moved to each place where it shows.
  const bool staysShared = below && below->isMultiUse() && !below->exact() && m.isOrientationWithIntegralTranslation();
  if (!below || staysShared) return make<AffineNode>(std::move(child), m);
  const Affine both = below->transform() * m;
  Ref<Node> source = adopt_child(*below);
  if (!force && both.isNearIdentity(1e-5)) return source;
  return make<AffineNode>(std::move(source), both, below->edge());
}

static PixelSpread spread_of(const Affine& m) {
  const Affine back = m.inverse();
  return {1 / std::hypot(back.a, back.c), 1 / std::hypot(back.b, back.d)};
}

Ref<Node> AffineNode::resample(Ref<Node> child, const Affine& m, const Frame& frame, bool highQuality) {
  if (m.isIdentity() || child->type() == Type::FillNode) return child;
  if (m.isOrientationWithIntegralTranslation()) return append_to_tree(std::move(child), m);
  // What was only moved is read where it was.
  child = as_if_alone(std::move(child));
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
  // That of a source is the first pixel in its memory, also where it is read smaller.
  if (frame.isSource) {
    const LeafNode* source = LeafNode::below(child->type() == Type::ClampNode ? *child->child(0) : *child);
    const double first = source && source->halvings() ? Halvings::kMargin : 0;
    origin = {first, first};
  }
  // What next to nothing has moved stays whole pixels also for transforms that follow.
  if (rest.isNearIdentity(1e-6)) rest = Affine();
  // A smaller source may have the very size by now.
  if (rest.isOrientationWithIntegralTranslation())
    return append_to_tree(CropNode::append_to_tree(std::move(child), edge, false), rest);

  const LXRect seen = rest.inverse().applyToRect(LXRectInset(frame.asked, kSnap, kSnap));
  const bool shows = !LXRectContainsRect(edge, seen);
  // A source ends in clear pixels by itself, over which it fades just as wide where its pixels keep their size.
  const PixelSpread spread = spread_of(rest);
  const auto keeps = [](double size) { return std::fabs(size - 1) < 0.01; };
  if (shows && keeps(spread.x) && keeps(spread.y) && child->ends_in_clear())
    return make<AffineNode>(std::move(child), rest, edge);
  // What is sampled without interpolation ends as sharply as its pixels do, also where it is stored for several
  // readers.
  const auto sharp = placement_of_nearest(child.get());
  if (sharp && !is_image_type(child->type())) {
    child = nearest_where_stored(std::move(child), *sharp);
    edge = sharp->inverse().applyToRect(edge);
    rest = *sharp * rest;
  }
  child = within_edge(std::move(child), edge);
  if (highQuality && !sharp) child = halved(std::move(child), origin, rest, edge);
  if (shows && !LXRectIsInfinite(edge))
    child = make<CropNode>(std::move(child), edge, sharp ? kSharp : spread_of(rest));
  return make<AffineNode>(std::move(child), rest, edge);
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
  // A pixel at the edge of a smaller picture still mixes what lies on both sides of it.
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
