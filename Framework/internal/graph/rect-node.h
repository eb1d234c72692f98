// What crops and clamps share: a rectangle of the child. Inside the child and on whole pixels it changes nothing about
// what comes out.
#pragma once
#include "core/hash.h"
#include "core/print.h"
#include "graph/node.h"

namespace VL {

class RectNode : public NodeWithChild {
 public:
  const LXRect& rect() const { return rect_; }
  bool is_simple() const {
    return LXRectContainsRect(child_->extent(), rect_) && LXRectEqualToRect(LXRectIntegral(rect_), rect_);
  }

  void add_args_to_hash(XXHashHelper& hash, uint64_t) const override { hash.add(rect_); }
  void print_for_graph_core(FILE* f, const NodeText&) const override {
    fprintf(f, "%s ", short_name());
    fprintf(f, rect_);
  }
  bool alpha_one() const override { return is_simple() && child_->alpha_one(); }
  bool output_is_rg() const override { return is_simple() && child_->output_is_rg(); }
  bool output_is_r() const override { return is_simple() && child_->output_is_r(); }
  bool output_is_luma() const override { return is_simple() && child_->output_is_luma(); }
  int32_t output_depth() const override { return is_simple() ? child_->output_depth() : 0; }
  PixelFormat output_format() const override { return is_simple() ? child_->output_format() : kVLFormatNil; }

 protected:
  RectNode(Ref<Node> child, const LXRect& rect) : NodeWithChild(std::move(child)), rect_(rect) {}

  const LXRect rect_;
};

}  // namespace VL
