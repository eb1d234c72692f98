// The base of crops and clamps, which have a rectangle of the child. If that lies inside the child and on whole pixels,
// the result has the child's format and channels.
#pragma once
#include "core/print.h"
#include "graph/nodes/value-node.h"

namespace VL {

template <Type N>
class RectNode : public ValueNode<N, LXRect> {
 public:
  const LXRect& rect() const { return this->value_; }
  bool is_simple() const {
    return LXRectContainsRect(below().extent(), rect()) && LXRectEqualToRect(LXRectIntegral(rect()), rect());
  }

  void print_for_graph_core(FILE* f, const NodeText&) const override {
    fprintf(f, "%s ", this->short_name());
    fprintf(f, rect());
  }
  bool alpha_one() const override { return is_simple() && below().alpha_one(); }
  bool output_is_rg() const override { return is_simple() && below().output_is_rg(); }
  bool output_is_r() const override { return is_simple() && below().output_is_r(); }
  bool output_is_luma() const override { return is_simple() && below().output_is_luma(); }
  int32_t output_depth() const override { return is_simple() ? below().output_depth() : 0; }
  PixelFormat output_format() const override { return is_simple() ? below().output_format() : kVLFormatNil; }

 protected:
  using ValueNode<N, LXRect>::ValueNode;

 private:
  const Node& below() const { return *this->child_; }
};

}  // namespace VL
