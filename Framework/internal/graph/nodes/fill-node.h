// One colour everywhere. Without a colour it is the empty image, which is used wherever nothing shows.
#pragma once
#include "graph/node.h"
#include "values/color.h"

namespace VL {

void print_fill(FILE*, const Color*);

// A leaf of the graph: it has no children, and set_child does nothing. Its colour and value are
// set only on construction.
class FillNode final : public Node, InstanceCounted<Type::FillNode> {
 public:
  static constexpr Type kType = Type::FillNode;
  FillNode() = default;
  FillNode(Ref<Color>, const LXColorSpace* workingSpace);

  const Color* color() const { return color_.get(); }
  // Also true for a fill that has a colour which is itself empty, whereas isEmpty accepts only a
  // fill without a colour.
  bool colorIsEmpty() const { return !color_ || color_->isEmpty(); }
  // Takes any object; one that isn't a fill gives false.
  static bool isEmpty(const Object* o) {
    const auto* fill = object_cast<FillNode>(o);
    return fill && !fill->color_;
  }

  Type type() const override { return kType; }
  int32_t child_count() const override { return 0; }
  Node* child(int32_t) const override { return nullptr; }
  void set_child(Ref<Node>, int32_t) override {}
  bool child_type_is_image(int32_t) const override { return false; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  std::string short_name() const override { return "fill"; }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  // The empty image has no extent, so that crops and unions treat it as nothing.
  LXRect extent() const override { return color_ ? LXRectInfinite : LXRectNull; }
  LXRect extent_unclamped() const override { return extent(); }
  bool may_be_extended_range() const override;
  bool alpha_one() const override { return color_ && color_->a == 1; }
  // Formats of two channels hold neither blue nor alpha, so blue must be 0 and alpha 1. This tests
  // the value in the working space, which is what gets written.
  bool output_is_rg() const override { return alpha_one() && value_.z == 0; }
  bool output_is_r() const override { return output_is_rg() && value_.y == 0; }
  bool output_is_luma() const override { return alpha_one() && color_->r == color_->g && color_->g == color_->b; }
  int32_t output_depth() const override { return may_be_extended_range() ? 1 : 0; }
  Ref<Node> convert_to_kernel_node(Context&) override;

 private:
  // Null for the empty image.
  const Ref<Color> color_;
  vec4 value_{};  // premultiplied, in the working space: pure red of one space has green and blue in another
};

}  // namespace VL
