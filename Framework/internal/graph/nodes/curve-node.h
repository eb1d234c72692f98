// Transfer curves over the colour components, premultiplied or not; alpha stays.
#pragma once
#include "graph/nodes/value-node.h"

namespace VL {

// (a·x + b)^g + e from d on, and c·x + f below it.
struct TransferCurve {
  double g = 1, a = 1, b = 0, c = 0, d = 0, e = 0, f = 0;
  bool is_identity() const { return g == 1 && a == 1 && b == 0 && c == 1 && e == 0 && f == 0; }
  bool keeps_zero() const;
  bool is_just_gamma() const { return a == 1 && b == 0 && c == 1 && d == 0 && e == 0 && f == 0; }
  bool is_inverse(const TransferCurve&) const;  // whether this curve undoes the other
};

class CurveNode final : public ValueNode<Type::CurveNode, TransferCurve> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, const TransferCurve&, bool allow_reorder);
  CurveNode(Ref<Node> child, const TransferCurve& c) : ValueNode(std::move(child), c) {}

  const TransferCurve& curve() const { return value_; }
  // Curves must be applied before interpolation.
  LXRect seamless() const override { return LXRectNull; }
  bool clear_is_colorless() const override { return value_.keeps_zero() && child_->clear_is_colorless(); }

  std::string short_name() const override { return "curve"; }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  int32_t output_depth() const override { return deep_if_child_is(); }
  int32_t code_complexity() const override { return 2; }
  void add_to_kernel_hash(XXHashHelper&) const override;
  Ref<Node> convert_to_kernel_node(Context&) override;

 private:
  bool is_cube() const { return value_.g == 3; }  // its kernel needs no `pow`
};

class GammaNode final : public ValueNode<Type::GammaNode, double> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, double gamma, bool allow_reorder);
  GammaNode(Ref<Node> child, double gamma) : ValueNode(std::move(child), gamma) {}

  std::string short_name() const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect seamless() const override { return LXRectNull; }
  int32_t output_depth() const override { return deep_if_child_is(); }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;
};

}  // namespace VL
