#include "graph/nodes/affine-node.h"

#include <algorithm>
#include <cmath>

#include "core/print.h"
#include "graph/append.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/noop-node.h"

namespace VL {

Ref<Node> AffineNode::append_to_tree(Ref<Node> child, const Affine& m, bool force) {
  if (!force && (m.isIdentity() || child->type() == Type::FillNode)) return child;
  const auto* below = object_cast<AffineNode>(child.get());
  if (!below) return make<AffineNode>(std::move(child), m);
  const Affine both = below->transform() * m;
  Ref<Node> source = adopt_child(*below);
  if (!force && both.isNearIdentity(1e-5)) return source;
  return make<AffineNode>(std::move(source), both);
}

// How often a direction can be halved exactly before a reduction by 0.87 or less is left.
static int32_t halvings(double scale) {
  constexpr double kMost = 30;  // no picture is larger
  const double n = std::floor(-0.2 - std::log2(scale));
  return n > 0 ? static_cast<int32_t>(std::min(n, kMost)) : 0;
}

static bool reduces(const Affine& m) { return std::hypot(m.a, m.b) < 1 || std::hypot(m.c, m.d) < 1; }

Ref<Node> AffineNode::append_to_tree_with_quality(Ref<Node> child, const Affine& m, bool highQuality) {
  if (m.isIdentity()) return child;
  const bool singular = !(std::fabs(m.a * m.d - m.b * m.c) >= 1e-10);
  if (!highQuality || !reduces(m) || singular) return append_to_tree(std::move(child), m);

  Affine rest = m;
  for (;;) {
    if (const auto* affine = object_cast<AffineNode>(child.get()))
      rest = affine->transform() * rest;
    else if (const auto* noop = object_cast<NoopNode>(child.get()); !noop || noop->reason() != NoopReason::Affine)
      break;
    child = adopt_child(*child);
  }
  if (rest.isIdentity()) return child;

  int32_t x = halvings(std::hypot(rest.a, rest.b)), y = halvings(std::hypot(rest.c, rest.d));
  while (x > 0 || y > 0) {
    const int32_t both = std::min(x, y);
    const bool halveX = both > 0 || x > 0, halveY = both > 0 || x <= 0;
    child = append_to_tree(std::move(child), {halveX ? 0.5 : 1, 0, 0, halveY ? 0.5 : 1, 0, 0});
    if (halveX) rest.a *= 2, rest.b *= 2, --x;
    if (halveY) rest.c *= 2, rest.d *= 2, --y;
    child = NoopNode::append_to_tree_and_unref(std::move(child), NoopReason::Affine);
    const LXRect extent = child->extent();
    child = CropNode::append_to_tree(std::move(child), extent, true);
  }
  return append_to_tree(std::move(child), rest);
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
  // A pixel at the edge of a smaller picture still mixes what lies on both sides of it.
  return repeats && reduces(m) ? LXRectInset(part, -1, -1) : part;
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
