#include "graph/nodes/affine-node.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "core/print.h"
#include "graph/append.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "graph/nodes/noop-node.h"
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

// How often a direction can be halved exactly before a reduction by 0.87 or less is left.
static int32_t halvings_of(double scale) {
  constexpr double kMost = 30;  // no picture is larger
  const double n = std::floor(-0.2 - std::log2(scale));
  return n > 0 ? static_cast<int32_t>(std::min(n, kMost)) : 0;
}

static bool is_singular(const Affine& m) { return !(std::fabs(m.a * m.d - m.b * m.c) >= 1e-10); }

// Pixels are halved in pairs from the column that ends up leftmost and the row that ends up lowest, so that a picture
// comes out the same however it lies in memory, and wherever what it was made of did.
static bool is_flipped(double along, double across) {
  return (std::fabs(along) < std::fabs(across) ? across : along) < 0;
}

Halvings AffineNode::halvings(const Affine& m) {
  if (is_singular(m)) return {};
  return {std::min(halvings_of(std::hypot(m.a, m.b)), halvings_of(std::hypot(m.c, m.d))), is_flipped(m.a, m.b),
          is_flipped(m.d, m.c)};
}

static bool reduces(const Affine& m) { return std::hypot(m.a, m.b) < 1 || std::hypot(m.c, m.d) < 1; }

// The pixels in which a picture lies that was resampled.
static LXRect pixels_of(const AffineNode& affine) {
  return pixels_around(affine.transform().applyToRect(affine.edge()));
}

bool cuts_far_corners(const Node& node) {
  const auto* crop = object_cast<CropNode>(&node);
  const auto* affine = crop ? object_cast<AffineNode>(crop->child(0)) : nullptr;
  return affine && !affine->transform().isAxisAligned() && LXRectContainsRect(crop->rect(), pixels_of(*affine));
}

// Whether a picture that is computed where it is read gives the mean of what a pixel of that transform covers. Between
// its pixels a source does, for a reduction that isn't halved. What was reduced, turned or warped before is finer. A
// general kernel or a processor makes pixels of its own, however large those are that it reads.
static bool gives_means(const Node& node, const Affine& m) {
  constexpr double kLeast = 0.55;  // of a source's pixel: wherever it is read, one gives the mean of nearly two
  const auto size = [](const Affine& a) { return std::min(std::hypot(a.a, a.b), std::hypot(a.c, a.d)); };
  Affine placement = m;
  double least = HUGE_VAL;
  bool mixes = false;
  for (const Node* below = &node; below->child_count() > 0 && below->type() != Type::NoopNode;
       below = below->child(0)) {
    const auto* affine = object_cast<AffineNode>(below);
    if (affine) placement = affine->transform() * placement;
    if (below->type() == Type::GeneralKernelNode || below->type() == Type::ProcessorNode)
      least = std::min(least, size(placement));
    mixes |= (affine && !is_exact_affine(affine)) || below->type() == Type::WarpKernelNode;
  }
  return !mixes || std::min(least, size(placement)) >= kLeast;
}

// An intermediate for those. An edge of whole pixels goes on from what is stored.
static Ref<Node> stored_to_reduce(Ref<Node> node) {
  const auto* clamp = object_cast<ClampNode>(node.get());
  if (!clamp || !clamp->keeps_pixels(0)) return NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::Affine);
  return make<ClampNode>(stored_to_reduce(adopt_child(*clamp)), clamp->rect());
}

// Whether a program may hold the picture once for each pixel that a halving covers, in place of storing them. What
// others read too is stored once for all.
static bool is_short(const Node& node) {
  constexpr int32_t kMost = 16;  // the compiler takes longer for more
  int32_t complexity = 0;
  for (const Node* below = &node; below->has_program(); below = below->child(0)) {
    complexity += below->code_complexity();
    if (below->child_count() != 1 || below->type() == Type::GeneralKernelNode || below->type() == Type::ProcessorNode ||
        below->isMultiUse() || complexity > kMost)
      return false;
  }
  return true;
}

// A halving that computes each pixel which it covers, in place of one between them.
static Ref<Node> mean_of_pixels(const Ref<Node>& node, const Affine& half, const LXRect& edge) {
  const auto at = [&](double x, double y) -> Ref<Node> {
    return make<AffineNode>(node, half * Affine(1, 0, 0, 1, x, y), edge);
  };
  const auto mean = [](Ref<Node> a, Ref<Node> b) -> Ref<Node> {
    const LXRect extent = LXRectUnion(a->extent(), b->extent());
    const KernelOutput output{.alphaOne = a->alpha_one() && b->alpha_one()};
    return make<ColorKernelNode>(_vl_mean, ObjectArray{std::move(a), std::move(b)}, extent, nullptr, output);
  };
  constexpr double kSide = 0.25;  // half a pixel of the larger picture
  const auto row = [&](double y) { return half.a < 1 ? mean(at(-kSide, y), at(kSide, y)) : at(0, y); };
  return half.d < 1 ? mean(row(-kSide), row(kSide)) : row(0);
}

static bool is_mean_of_pixels(const Node& node) {
  const auto* color = object_cast<ColorKernelNode>(&node);
  return color && &color->kernel() == &_vl_mean;
}

// The same as one transform, for others that become one with it.
static Ref<Node> as_transform(Ref<Node> node) {
  if (!is_mean_of_pixels(*node)) return node;
  const Node *first = node.get(), *last = first;
  for (; is_mean_of_pixels(*first); first = first->child(0)) last = last->child(1);
  const auto& affine = static_cast<const AffineNode&>(*first);
  const Affine &a = affine.transform(), &b = static_cast<const AffineNode&>(*last).transform();
  return make<AffineNode>(Ref<Node>(affine.child(0)), a * Affine(1, 0, 0, 1, (b.tx - a.tx) / 2, (b.ty - a.ty) / 2),
                          affine.edge());
}

// As it was before, for a transform that becomes one with the reduction: together they may not reduce.
static Ref<Node> not_stored_to_reduce(Ref<Node> node) {
  const auto* clamp = object_cast<ClampNode>(node.get());
  const auto* stored = clamp ? object_cast<NoopNode>(clamp->child(0)) : nullptr;
  if (!stored || stored->reason() != NoopReason::Affine) return node;
  return make<ClampNode>(adopt_child(*stored), clamp->rect());
}

namespace {

// What a picture was before earlier transforms, and how it got from there to where it is.
struct Origin {
  Ref<Node> node;
  Affine placement;
  LXRect edge;

  Origin(Ref<Node> child, const LXRect& at, bool merges) : node(std::move(child)), edge(at) {
    for (;;) {
      if (merges && cuts_far_corners(*node)) node = adopt_child(*node);
      if (merges) node = as_transform(not_stored_to_reduce(std::move(node)));
      const auto* noop = object_cast<NoopNode>(node.get());
      const auto* crop = object_cast<CropNode>(node.get());
      const auto* affine = object_cast<AffineNode>(node.get());
      // What goes on beyond the edge is another picture, from which a crop cut this one, or which a clamp made of it.
      if (affine && !is_exact_affine(affine) && LXRectIsInfinite(affine->edge()) != LXRectIsInfinite(edge)) return;
      if (affine && (merges || is_exact_affine(affine))) {
        placement = affine->transform() * placement;
        edge = is_exact_affine(affine) ? affine->transform().inverse().applyToRect(edge) : affine->edge();
      } else if (!merges || (!(crop && crop->is_resampled()) && !(noop && noop->reason() == NoopReason::Affine))) {
        return;
      }
      node = adopt_child(*node);
    }
  }
};

}  // namespace

// What the steps on single pixels are done to. `cuts` counts the crops among them that make pixels fade.
static const Node& below_pixel_steps(const Node& node, int32_t& cuts) {
  const Node* below = &node;
  for (; below->child_count() == 1 && below->type() != Type::NoopNode && below->keeps_pixels(0);
       below = below->child(0)) {
    const auto* crop = object_cast<CropNode>(below);
    cuts += crop && !crop->keeps_whole_pixels();
  }
  return *below;
}

// What is costly, such as a blur, has whole pixels only, which are as good stored.
static bool is_general(const Node& node) {
  int32_t cuts = 0;
  return below_pixel_steps(node, cuts).type() == Type::GeneralKernelNode;
}

Ref<Node> as_if_alone(Ref<Node> node) {
  if (const auto* noop = object_cast<NoopNode>(node.get())) {
    const Node* stored = noop->child(0);
    if (noop->reason() != NoopReason::MultiUse) return node;
    if (!LXRectIsNull(stored->seamless()) && !is_general(*stored)) return adopt_child(*noop);
    const auto nearest = placement_of_nearest(stored);
    return nearest ? sampled_nearest(std::move(node), *nearest) : node;
  }
  const auto* crop = object_cast<CropNode>(node.get());
  const auto* clamp = object_cast<ClampNode>(node.get());
  if (!crop && !clamp && !is_exact_affine(node.get())) return node;
  Ref<Node> below = as_if_alone(adopt_child(*node));
  if (below.get() == node->child(0)) return node;
  if (crop) return make<CropNode>(std::move(below), crop->rect(), crop->spread(), crop->picture());
  if (clamp) return make<ClampNode>(std::move(below), clamp->rect());
  return make<AffineNode>(std::move(below), static_cast<const AffineNode&>(*node).transform());
}

// For readers between pixels, which find no more of the corners than the edge lets them.
static Ref<Node> with_far_corners(Ref<Node> node) {
  if (cuts_far_corners(*node)) return adopt_child(*node);
  const auto* crop = object_cast<CropNode>(node.get());
  if (!crop || crop->is_resampled() || !cuts_far_corners(*crop->child(0))) return node;
  const LXRect rect = crop->rect(), picture = crop->picture();
  return make<CropNode>(adopt_child(*adopt_child(*crop)), rect, PixelSpread(), picture);
}

// Null for one that other steps than transforms lie above. An earlier transform has let its edge pixels go on already.
static const LeafNode* source_of_transforms(Node& node) {
  Node* below = &node;
  if (below->type() == Type::ClampNode) below = below->child(0);
  if (const auto* noop = object_cast<NoopNode>(below); noop && noop->reason() == NoopReason::SampleMode)
    below = below->child(0);
  return LeafNode::below(*below);
}

// Where those who read between pixels stay. Of a pixel that is partly the picture's they come as far as to its middle,
// but the less there is of it, the less far: what a crop has all but cut away must not come back.
static LXRect readable_part(const LXRect& edge) {
  const auto end = [](double to) { return std::floor(to) + std::min(2 * (to - std::floor(to)), 1.0); };
  const double x = -end(-edge.x), y = -end(-edge.y);
  return {x, y, end(LXRectGetMaxX(edge)) - x, end(LXRectGetMaxY(edge)) - y};
}

constexpr double kSnap = 0.001;  // nearer edges are one

// Takes away a crop that cuts no more than that edge does. Whole pixels lie below it, of which nothing is read beyond
// the edge. One of several layers may have been cropped more than all of them.
static bool take_crop(Ref<Node>& node, const LXRect& edge) {
  if (is_exact_affine(node.get())) {
    const Affine m = static_cast<const AffineNode&>(*node).transform();
    Ref<Node> below = adopt_child(*node);
    if (!take_crop(below, m.inverse().applyToRect(edge))) return false;
    node = make<AffineNode>(std::move(below), m);
    return true;
  }
  const auto* crop = object_cast<CropNode>(node.get());
  if (!crop || crop->is_resampled() || !LXRectContainsRect(crop->picture(), pixels_around(edge))) return false;
  if (!LXRectContainsRect(LXRectInset(crop->rect(), -kSnap, -kSnap), edge)) return false;
  node = adopt_child(*crop);
  return true;
}

// For a picture that ends between pixels, whose outermost ones have colours of their own.
static Ref<Node> within_partial_pixels(Ref<Node> node, const LXRect& edge) {
  const LXRect readable = readable_part(edge);
  const auto* clamp = object_cast<ClampNode>(node.get());
  if (clamp && (LXRectEqualToRect(clamp->rect(), edge) || LXRectEqualToRect(clamp->rect(), readable)))
    return node;  // an earlier transform has seen to it
  const bool isWhole = take_crop(node, edge);
  if (LXRectContainsRect(node->seamless(), edge)) {
    int32_t cuts = 0;
    const Node& below = below_pixel_steps(*node, cuts);
    const bool isWarp = below.is_warp() && below.type() != Type::GeneralKernelNode;
    if (isWhole ? isWarp || below.child_count() == 0 : below.child_count() == 0 && cuts < 2) {
      // Between pixels, a crop fades over one that has its middle at the edge. Two that cut the same pixel fade
      // otherwise.
      if (cuts && !isWhole) node = make<CropNode>(std::move(node), LXRectInset(edge, -1, -1), kRestored, edge);
      return make<ClampNode>(std::move(node), readable);
    }
    // What a warp gives has faded but for half a pixel within its edge.
    if (isWarp && std::min(edge.width, edge.height) >= 1 - kSnap) return make<ClampNode>(std::move(node), edge);
  }
  const bool isStored = node->type() == Type::NoopNode;
  if (!isWhole) node = make<CropNode>(std::move(node), pixels_around(edge), kRestored, edge);
  if (!isWhole && isStored) node = make<CropNode>(std::move(node), pixels_around(edge), kEvenly, edge);
  if (!isStored) node = readable_between_pixels(std::move(node));
  return make<ClampNode>(std::move(node), readable);
}

Ref<Node> within_edge(Ref<Node> node, const LXRect& edge) {
  node = with_far_corners(std::move(node));
  // A source that was read smaller has whole pixels up to its edge, wherever that is.
  const LeafNode* source = source_of_transforms(*node);
  const bool smaller = source && source->halvings();
  const LXRect inner = smaller ? source->extent_unclamped() : pixels_within(edge);
  if (!smaller && !LXRectEqualToRect(inner, pixels_around(edge)) && !placement_of_nearest(node.get()))
    return within_partial_pixels(std::move(node), edge);
  // Where it has no pixels there is nothing to mix.
  if (!LXRectContainsRect(node->seamless(), LXRectIntersection(inner, pixels_around(node->extent()))))
    node = readable_between_pixels(std::move(node));
  return LXRectIsInfinite(edge) ? node : ClampNode::append_to_tree(std::move(node), inner);
}

LXRect region_within_edge(const LXRect& read, const LXRect& edge) {
  const LXRect inner = pixels_within(edge);
  if (LXRectContainsRect(inner, read) || !LXRectIntersectsRect(read, LXRectInset(edge, -1, -1))) return read;
  return LXRectUnion(read, LXRectUnion(ClampNode::adjust_roi_for_clamp_rect(read, inner),
                                       ClampNode::adjust_roi_for_clamp_rect(read, pixels_around(edge))));
}

// Steps on single pixels go below a sample mode, but only where nobody else reads what is there. Where they stay above
// it, this answers the picture that they are of.
static const Node* source_of_pixels(const Node& node) {
  if (node.type() == Type::NoopNode) return nullptr;
  int32_t i = 0;
  if (const auto* color = object_cast<ColorKernelNode>(&node)) {
    const Kernel& kernel = color->kernel();
    if (!kernel.position_invariant() || kernel.num_image_arguments() != 1 || &kernel == &_vl_pass_thru) return nullptr;
    i = kernel.index_of_nth_image_argument(0);
  } else if (node.child_count() != 1) {
    return nullptr;
  }
  const bool picks = node.type() == Type::CropNode || node.type() == Type::ClampNode || is_exact_affine(&node);
  return picks || node.keeps_pixels(i) ? node.child(i) : nullptr;
}

std::optional<Affine> placement_of_nearest(const Node* node) {
  Affine placement;
  for (; node; node = source_of_pixels(*node)) {
    const auto* how = object_cast<SampleModeNode>(node);
    const auto* leaf = dynamic_cast<const LeafNode*>(node);
    if (how ? how->mode() == SampleMode::Nearest : leaf && leaf->modes().nearest) return placement;
    if (how || leaf) return {};
    if (const auto* affine = object_cast<AffineNode>(node)) placement = affine->transform() * placement;
  }
  return {};
}

// Halfway between two pixels the same one is taken, whichever way up the picture is stored.
static Ref<Node> nearest_where_stored(Ref<Node> node, const Affine& placement) {
  if (placement.isIdentity()) return SampleModeNode::append_to_tree(std::move(node), SampleMode::Nearest);
  return make<SampleModeNode>(make<AffineNode>(std::move(node), placement.inverse()), SampleMode::Nearest);
}

Ref<Node> sampled_nearest(Ref<Node> node, const Affine& placement) {
  return AffineNode::append_to_tree(nearest_where_stored(std::move(node), placement), placement);
}

Ref<Node> stored_as_sampled(Ref<Node> node, NoopReason reason) {
  const auto nearest = placement_of_nearest(node.get());
  node = NoopNode::append_to_tree_and_unref(std::move(node), reason);
  return nearest ? sampled_nearest(std::move(node), *nearest) : node;
}

Ref<Node> readable_between_pixels(Ref<Node> node) {
  if (const auto nearest = placement_of_nearest(node.get())) return sampled_nearest(std::move(node), *nearest);
  return NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::SampleMode);
}

static PixelSpread spread_of(const Affine& m) {
  const Affine back = m.inverse();
  return {1 / std::hypot(back.a, back.c), 1 / std::hypot(back.b, back.d)};
}

// Where the first column and row begin that are halved.
static LXPoint first_pixel(const LXRect& picture, const Affine& m) {
  const LXRect all = pixels_around(picture);
  return {is_flipped(m.a, m.b) ? LXRectGetMaxX(all) : LXRectGetMinX(all),
          is_flipped(m.d, m.c) ? LXRectGetMaxY(all) : LXRectGetMinY(all)};
}

// What the transform begins with.
static Affine first_step(const Affine& m) {
  const bool x = halvings_of(std::hypot(m.a, m.b)) > 0, y = halvings_of(std::hypot(m.c, m.d)) > 0;
  return x || y ? Affine(x ? 0.5 : 1, 0, 0, y ? 0.5 : 1, 0, 0) : m;
}

// The picture after as many halvings as the transform asks for, from that pixel on. What is left of the transform then
// is for the smaller picture, and so is the edge. A fine one gives no means between its pixels.
static Ref<Node> halved(Ref<Node> node, LXPoint first, bool isFine, Affine& transform, LXRect& edge) {
  int32_t x = halvings_of(std::hypot(transform.a, transform.b)), y = halvings_of(std::hypot(transform.c, transform.d));
  for (; x > 0 || y > 0; --x, --y) {
    const double oddX = x > 0 ? std::fabs(std::fmod(first.x, 2)) : 0;
    const double oddY = y > 0 ? std::fabs(std::fmod(first.y, 2)) : 0;
    const Affine half{x > 0 ? 0.5 : 1, 0, 0, y > 0 ? 0.5 : 1, oddX / 2, oddY / 2};
    node = isFine ? mean_of_pixels(node, half, edge) : make<AffineNode>(std::move(node), half, edge);
    isFine = false;
    edge = half.applyToRect(edge);
    transform = half.inverse() * transform;
    if (x > 0) first.x = (first.x + oddX) / 2;
    if (y > 0) first.y = (first.y + oddY) / 2;
    node = NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::Affine);
  }
  return node;
}

Ref<Node> AffineNode::resample(Ref<Node> child, const Affine& m, const Frame& frame, bool highQuality) {
  if (m.isIdentity() || child->type() == Type::FillNode) return child;
  if (m.isOrientationWithIntegralTranslation()) return append_to_tree(std::move(child), m);
  Origin origin(as_if_alone(std::move(child)), frame.edge, frame.merges);
  Affine rest = origin.placement * m;
  // What next to nothing has moved stays whole pixels also for transforms that follow.
  if (rest.isNearIdentity(1e-6)) rest = Affine();
  if (rest.isOrientationWithIntegralTranslation()) {
    // A smaller source may have the very size by now. Transforms that follow are one with this, and its edge with
    // theirs, whereas a crop would stay and let them repeat what it has cleared.
    child = frame.merges ? make<CropNode>(std::move(origin.node), origin.edge, spread_of(rest))
                         : CropNode::append_to_tree(std::move(origin.node), origin.edge, false);
    return append_to_tree(std::move(child), rest);
  }

  const LXRect seen = rest.inverse().applyToRect(LXRectInset(frame.asked, kSnap, kSnap));
  const bool shows = !LXRectContainsRect(origin.edge, seen);
  // A source ends in clear pixels by itself, over which it fades just as wide where its pixels keep their size.
  const PixelSpread spread = spread_of(rest);
  const auto keeps = [](double size) { return std::fabs(size - 1) < 0.01; };
  if (shows && keeps(spread.x) && keeps(spread.y) && origin.node->ends_in_clear())
    return make<AffineNode>(std::move(origin.node), rest, origin.edge);
  // What is sampled without interpolation ends as sharply as its pixels do, also where it is stored for several
  // readers.
  const auto sharp = placement_of_nearest(origin.node.get());
  if (sharp && !is_image_type(origin.node->type())) {
    origin.node = nearest_where_stored(std::move(origin.node), *sharp);
    origin.edge = sharp->inverse().applyToRect(origin.edge);
    rest = *sharp * rest;
  }
  child = within_edge(std::move(origin.node), origin.edge);
  LXRect end = origin.edge;
  if (highQuality && !sharp && reduces(rest) && !is_singular(rest)) {
    const Affine step = first_step(rest);
    const bool isFine = !gives_means(*child, step), isStored = isFine && (step == rest || !is_short(*child));
    if (isStored) child = stored_to_reduce(std::move(child));
    const LXRect own = LXRectIsInfinite(end) ? (frame.placement * rest.inverse()).applyToRect(frame.own) : end;
    child = halved(std::move(child), first_pixel(own, rest), isFine && !isStored, rest, end);
  }
  if (shows && !LXRectIsInfinite(end)) child = make<CropNode>(std::move(child), end, sharp ? kSharp : spread_of(rest));
  return make<AffineNode>(std::move(child), rest, end);
}

Ref<Node> without_far_corners(Ref<Node> node, const LXRect& asked) {
  const auto* affine = object_cast<AffineNode>(node.get());
  if (!affine || affine->transform().isAxisAligned() || LXRectIsInfinite(affine->edge())) return node;
  // Whether a corner shows in a pixel beyond changes with each step that a picture turns. So it is cut off in any case,
  // lest a picture of many that move need other programs for each frame.
  const LXRect whole = pixels_of(*affine);
  return LXRectContainsRect(whole, asked) ? node : make<CropNode>(std::move(node), whole);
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
