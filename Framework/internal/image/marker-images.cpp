/*
 * Wraps a child image whose pixels stay as they are and tells the render how to sample it, what is
 * known of it, or that it goes through an intermediate. Region requests pass down first and may be
 * widened on the way; append_node then puts the matching nodes on top of the child's. For a
 * NoopImage that stores its whole extent, index() ties the stored pixels to the image: append_node
 * hands it on, restore_resources sets it again, and the destructor purges by it.
 */
#include "image/marker-images.h"

#include "core/hash.h"
#include "core/print.h"
#include "device/surface-cache.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sample-mode-node.h"

namespace VL {

SampleModeImage::SampleModeImage(Ref<Image> child, SampleMode mode) : SameColorsImage(std::move(child), mode, true) {
  if (!LXRectIsInfinite(extent())) coveredArea_ = child_->whole_pixels();
}

// Moves the sides outwards, then rounds outwards to whole pixels. A negative `by` first pulls them
// in, so that a side just past a pixel boundary doesn't add another row or column.
static LXRect grown(const LXRect& r, double by) { return LXRectIntegral(LXRectInset(r, -by, -by)); }
constexpr double kHalfPixel = 0.499;

// Linear sampling also reads neighbours: a request from 10 to 20 becomes 9.501 to 20.499, rounded
// to 9 to 21. A side at a pixel centre, 10.5, gives 10.001 and stays within pixel 10.
LXRect SampleModeImage::roi_of_child(const LXRect& r, int32_t) const {
  if (value_ == SampleMode::Point) return r;
  return grown(r, value_ == SampleMode::Linear ? kHalfPixel : -kSnap);
}
LXRect SampleModeImage::extent() const {
  const LXRect e = ImageWithChild::extent();
  return value_ == SampleMode::Point ? e : grown(e, -kSnap);
}
LXRect SampleModeImage::extent_unclamped() const {
  const LXRect e = ImageWithChild::extent_unclamped();
  if (value_ == SampleMode::Point) return e;
  return grown(e, value_ == SampleMode::Linear ? kHalfPixel : -kSnap);
}

void SampleModeImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "samplemode %s", SampleModeNode::name_for_sample_mode(value_));
}

Ref<Node> SampleModeImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  Ref<Node> node = SampleModeNode::append_to_tree(std::move(child), value_);
  return value_ == SampleMode::Linear ? NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::SampleMode)
                                      : node;
}

void SetPropsImage::add_args_to_hash(XXHashHelper& hash) const {
  if (brightLight_.most > 0) hash.add(brightLight_.most);
}
void SetPropsImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "setprops");
  if (brightLight_.most > 0) fprintf(f, " light up to %g", brightLight_.most);
}

NoopImage::NoopImage(Ref<Image> child, Trilean cached, bool whole)
    : ImageWithChild(std::move(child)), cached_(cached), whole_(whole) {
  sourcePassthrough_ = false;
  // Called here, as a virtual call from the base's constructor couldn't reach this class's
  // add_args_to_hash.
  make_digests();
}

NoopImage::~NoopImage() {
  if (whole_) PurgeCacheEntriesForImage(index());
}

void NoopImage::add_args_to_hash(XXHashHelper& hash) const {
  hash.add(static_cast<uint32_t>(whole_));
  hash.add(static_cast<int32_t>(cached_));
}

void NoopImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "intermediate%s", cached_ == Trilean::Yes ? "-cached" : cached_ == Trilean::No ? "-uncached" : "");
}

// With `whole`, a request that touches the extent becomes the extent and a border of one pixel:
// for 100 by 50 at the origin, 102 by 52 at (-1, -1). Requests beside the extent and infinite
// extents keep the region.
LXRect NoopImage::region_of_child(const LXRect& r, int32_t) const {
  const LXRect e = extent();
  if (!whole_ || LXRectIsInfinite(e) || !LXRectIntersectsRect(r, e)) return r;
  return LXRectIntegral(LXRectInset(e, -1, -1));
}

Ref<Node> NoopImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  const bool whole = whole_ && !LXRectIsInfinite(extent());
  // An explicit choice about caching takes precedence over `whole`.
  const NoopReason reason = cached_ == Trilean::Yes  ? NoopReason::IntermediateCached
                            : cached_ == Trilean::No ? NoopReason::IntermediateUncached
                            : whole                  ? NoopReason::FullIntermediate
                                                     : NoopReason::Intermediate;
  return stored_as_sampled(std::move(child), reason, whole_ ? index() : 0);
}

bool NoopImage::restore_resources(Node& node) const {
  auto* own = object_cast<NoopNode>(&node);
  if (own && whole_) own->set_holder(index());
  return own;
}

}  // namespace VL
