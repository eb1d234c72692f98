/*
 * Passes its child's pixels on unchanged and adds no program of its own. When programs are built,
 * it hands the request to the child and then adjusts how long the resulting program's intermediate
 * is kept, according to its reason. When regions are computed, the same reason may widen a request
 * to the whole image.
 */
#include "graph/nodes/noop-node.h"

#include <algorithm>

#include "core/print.h"
#include "core/stack.h"
#include "graph/programs/node-map.h"
#include "graph/programs/program-node.h"

namespace VL {

// The names are indexed by the enum's value, so both lists must keep the same order. A value out
// of range, negative ones included, gets the first name.
const char* name_for_reason(NoopReason reason) {
  static constexpr const char* names[] = {"noop_intermediate",
                                          "noop_full_intermediate",
                                          "noop_intermediate_uncached",
                                          "noop_intermediate_cached",
                                          "noop_affine",
                                          "noop_multiuse",
                                          "noop_samplemode",
                                          "noop_disablemerging"};
  const auto i = static_cast<size_t>(reason);
  return names[i < std::size(names) ? i : 0];
}

// Reads from child_, since the parameter has been moved from by then. The values are positional
// and must follow the order of the fields in below_.
NoopNode::NoopNode(Ref<Node> child, NoopReason reason)
    : NodeWithChild(std::move(child)),
      reason_(reason),
      below_{child_->extent(),      child_->extent_unclamped(),      child_->clear_is_colorless(),
             child_->alpha_one(),   child_->may_be_extended_range(), child_->output_is_rg(),
             child_->output_is_r(), child_->output_is_luma(),        child_->output_format()} {}

// The first call fixes the answer, so it mustn't come before the child's depth is final. The
// recursion may go down a long chain, hence the check for stack room.
int32_t NoopNode::output_depth() const {
  if (!depth_) with_stack_room([&] { depth_ = child_->output_depth(); });
  return *depth_;
}

void NoopNode::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "%s", name_for_reason(reason_)); }

Ref<Node> NoopNode::program_graph(Context& context, NodeToNodeMap& map, bool output) {
  // A node shared by several parents is built once; later visits get the same program.
  if (Ref<Node> known = map.findAndRef(this)) return known;
  Ref<Node> program;
  with_stack_room([&] { program = child_->program_graph(context, map, output); });
  if (auto* p = object_cast<ProgramNode>(program.get())) {
    constexpr int32_t kKept = 7, kAboveDefault = 2;
    int32_t& volatility = p->descriptor.volatility;
    // With a negative volatility, the context keeps nothing.
    if (holder_ && volatility >= 0) p->descriptor.holder = holder_;
    // Only ever raises the value: 0 becomes 7 here, while for a full intermediate 0 becomes 2 and
    // 5 stays 5.
    if (reason_ == NoopReason::IntermediateCached) volatility = std::max(volatility, kKept);
    if (reason_ == NoopReason::IntermediateUncached) volatility = -1;
    if (reason_ == NoopReason::FullIntermediate) volatility = std::max(volatility, kAboveDefault);
  }
  map.add(this, program);
  return program;
}

LXRectArray NoopNode::regions_of_child(const LXRect& r, int32_t) const {
  const bool whole = reason_ == NoopReason::FullIntermediate || reason_ == NoopReason::IntermediateCached;
  const LXRect all = extent_unclamped();
  // Any request that touches the image asks for all of it plus a border of one pixel: an extent of
  // 100 x 50 at (0, 0) becomes 102 x 52 at (-1, -1). An infinite image can't be stored whole, so
  // the request itself is used.
  if (whole && !LXRectIsInfinite(all) && LXRectIntersectsRect(r, extent()))
    return {pixels_around(LXRectInset(all, -1, -1))};
  return {pixels_around(r)};
}

}  // namespace VL
