/*
 * Builds, simplifies and prints the nodes for transfer curves and plain gammas, and picks their
 * kernels. Both append functions look at the node that append_below_warps offers as target: a
 * curve is dropped together with its inverse, and a gamma is multiplied into the gamma below. The
 * kernel hash must tell apart exactly the kernels that convert_to_kernel_node chooses between, so
 * the two have to change together.
 */
#include "graph/nodes/curve-node.h"

#include <algorithm>
#include <cmath>

#include "core/hash.h"
#include "core/print.h"
#include "graph/append.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

// Evaluates the curve at 0, which lies in the linear part if d > 0. The maximum keeps a negative
// base out of `pow`, which would give NaN.
bool TransferCurve::keeps_zero() const { return std::fabs(d > 0 ? f : std::pow(std::max(b, 0.0), g) + e) < 1e-5; }

bool TransferCurve::is_inverse(const TransferCurve& o) const {
  // A flat lower part can't be undone, and 1 / o.c would be useless.
  if (std::fabs(o.c) < 1e-10) return false;
  const auto near = [](double x, double y) { return std::fabs(x - y) < 1e-5; };
  // Solving y = (a·x + b)^g + e for x gives (a^-g·y - e·a^-g)^(1/g) - b/a. For g = 2 and a = 2 the
  // inverse has g = 0.5 and a = 0.25. Its linear part ends at o.c·o.d + o.f, the value that the
  // other's line has at o.d.
  const double scale = std::pow(o.a, -o.g);
  return near(g, 1 / o.g) && near(a, scale) && near(b, -o.e * scale) && near(c, 1 / o.c) && near(d, o.c * o.d + o.f) &&
         near(e, -o.b / o.a) && near(f, -o.f / o.c);
}

Ref<Node> CurveNode::append_to_tree(Ref<Node> child, const TransferCurve& curve, bool allow_reorder) {
  if (curve.is_identity()) return child;
  return append_below_warps(std::move(child), allow_reorder, [&](Ref<Node> target) -> Ref<Node> {
    if (const auto* below = object_cast<CurveNode>(target.get()); below && below->value_.is_inverse(curve))
      return adopt_child(*below);
    return make<CurveNode>(std::move(target), curve);
  });
}

void CurveNode::print_for_graph_core(FILE* file, const NodeText& how) const {
  const auto& [g, a, b, c, d, e, f] = value_;
  const char* gap = how.compact ? " " : "\n";
  fprintf(file, "curve%sgamma=%g", gap, g);
  if (!value_.is_just_gamma()) fprintf(file, "%sa=%g b=%g c=%g d=%g e=%g f=%g", gap, a, b, c, d, e, f);
}

void CurveNode::add_to_kernel_hash(XXHashHelper& hash) const {
  Node::add_to_kernel_hash(hash);
  // Cubes have a kernel of their own, which doesn't get g as an argument.
  if (is_cube()) hash.addstr("cube");
}

Ref<Node> CurveNode::convert_to_kernel_node(Context&) {
  const auto v = [](double x) { return static_cast<float>(x); };
  if (is_cube())
    return color_kernel(
        _vl_cube, *this,
        {make<Vector>(v(value_.a), v(value_.b), v(value_.c)), make<Vector>(v(value_.d), v(value_.e), v(value_.f))});
  return color_kernel(_vl_curv, *this,
                      {make<Vector>(v(value_.g), v(value_.a), v(value_.b), v(value_.c)),
                       make<Vector>(v(value_.d), v(value_.e), v(value_.f))});
}

Ref<Node> GammaNode::append_to_tree(Ref<Node> child, double gamma, bool allow_reorder) {
  if (gamma == 1) return child;
  return append_below_warps(std::move(child), allow_reorder, [&](Ref<Node> target) -> Ref<Node> {
    // A clear fill stays clear under a gamma.
    if (const auto* fill = object_cast<FillNode>(target.get()); fill && fill->colorIsEmpty()) return target;
    const auto* below = object_cast<GammaNode>(target.get());
    if (!below) return make<GammaNode>(std::move(target), gamma);
    // (x^p)^q is x^(p·q): two squares become pow4, and 2.2 followed by 0.45455 gives 1.00001, near
    // enough to 1 to drop both.
    const double both = below->value_ * gamma;
    Ref<Node> source = adopt_child(*below);
    return std::fabs(both - 1) < 0.0001 ? source : make<GammaNode>(std::move(source), both);
  });
}

// The gammas with a name, whose kernels need no `pow`.
static const char* name_for_gamma(double g) { return g == 2 ? "sqr" : g == 4 ? "pow4" : g == 0.5 ? "sqrt" : nullptr; }

// The exponent itself isn't added, so gammas of 1.8 and 2.2 have the same kernel hash; it reaches
// the kernel as an argument.
void GammaNode::add_to_kernel_hash(XXHashHelper& hash) const { hash.addstr("builtin_" + short_name()); }

std::string GammaNode::short_name() const {
  const char* name = name_for_gamma(value_);
  return name ? name : "gamma";
}

void GammaNode::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "%s", short_name());
  if (!name_for_gamma(value_)) fprintf(f, " %g", value_);
}

// These exact comparisons must agree with name_for_gamma, on which the hash depends.
Ref<Node> GammaNode::convert_to_kernel_node(Context&) {
  if (value_ == 2) return color_kernel(_vl_sqr, *this);
  if (value_ == 4) return color_kernel(_vl_pow4, *this);
  if (value_ == 0.5) return color_kernel(_vl_sqrt, *this);
  return color_kernel(_vl_gamma, *this, {make<Vector>(static_cast<float>(value_))});
}

}  // namespace VL
