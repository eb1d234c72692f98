// Changes nothing: marks where a program ends and its result becomes an intermediate, and says why.
#pragma once
#include <optional>

#include "graph/node.h"

namespace VL {

enum class NoopReason : int32_t {
  Intermediate = 0,
  FullIntermediate = 1,  // stores the whole extent
  IntermediateUncached = 2,
  IntermediateCached = 3,
  Affine = 4,
  MultiUse = 5,
  SampleMode = 6,
  DisableMerging = 7,
};
const char* name_for_reason(NoopReason);

class NoopNode final : public NodeWithChild, InstanceCounted<Type::NoopNode> {
 public:
  static constexpr Type kType = Type::NoopNode;
  static Ref<Node> append_to_tree_and_unref(Ref<Node> child, NoopReason reason) {
    return make<NoopNode>(std::move(child), reason);
  }
  NoopNode(Ref<Node> child, NoopReason reason);

  NoopReason reason() const { return reason_; }
  void set_holder(ImageIndex i) { holder_ = i; }  // the image that the intermediate is kept for

  Type type() const override { return kType; }
  bool has_program() const override { return false; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  std::string short_name() const override { return "noop"; }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent() const override { return below_.extent; }
  LXRect extent_unclamped() const override { return below_.extentUnclamped; }
  LXRect seamless() const override { return LXRectInfinite; }
  bool keeps_values() const override { return true; }
  bool clear_is_colorless() const override { return below_.clearIsColorless; }
  bool may_be_extended_range() const override { return below_.extendedRange; }
  bool alpha_one() const override { return below_.alphaOne; }
  bool output_is_rg() const override { return below_.rg; }
  bool output_is_r() const override { return below_.r; }
  bool output_is_luma() const override { return below_.luma; }
  int32_t output_depth() const override;
  PixelFormat output_format() const override { return below_.format; }
  Ref<Node> program_graph(Context&, NodeToNodeMap&, bool output) override;
  LXRectArray regions_of_child(const LXRect&, int32_t) const override;

 private:
  const NoopReason reason_;
  ImageIndex holder_ = 0;
  // What is known of the child's pixels. Stored, because walking down a long chain for each of its programs would take
  // too long.
  const struct {
    LXRect extent, extentUnclamped;
    bool clearIsColorless, alphaOne, extendedRange, rg, r, luma;
    PixelFormat format;
  } below_;
  // Computed when programs are built, because pruning sRGB curves may lower it until then.
  mutable std::optional<int32_t> depth_;
};

}  // namespace VL
