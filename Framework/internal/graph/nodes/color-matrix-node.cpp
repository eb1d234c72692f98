/*
 * Puts a colour matrix into the graph, merges it with a matrix directly below, and turns the
 * result into a kernel call with no more arguments than its form needs. append_to_tree() drops
 * matrices without effect and multiplies neighbours where that keeps the colours. The form is
 * derived from the values each time it is needed. It selects one row of kForms, so that the
 * kernel, its digest and the printed name agree.
 */
#include "graph/nodes/color-matrix-node.h"

#include <cmath>

#include "core/hash.h"
#include "core/print.h"
#include "graph/append.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/node-kernels.vlkl.h"

namespace VL {

using Form = ColorMatrix::Form;

Ref<Node> ColorMatrixNode::append_to_tree(Ref<Node> child, const ColorMatrix& m, bool allow_reorder) {
  // For a child that reports luma, copying red to green and blue would change nothing, so a second
  // RRRA matrix over an opaque image is dropped here.
  if (m.is_identity() || (m.is_rrra() && child->output_is_luma())) return child;
  // If the matrix makes surroundings visible, they must not end at the edge of a warp above.
  const bool sink = allow_reorder && !m.shows_around(child->extent());
  return append_below_warps(std::move(child), sink, [&](Ref<Node> target) -> Ref<Node> {
    const auto* below = object_cast<ColorMatrixNode>(target.get());
    // Between the two matrices, transparent pixels lose the colour that the first one gives them. If the second one
    // makes them visible, a product would show that colour.
    if (!below || (m.is_alpha_biased() && below->value_.is_biased()))
      return make<ColorMatrixNode>(std::move(target), m);
    // The new matrix is the left factor because it is applied after the one below.
    const ColorMatrix both = m * below->value_;
    // Only the general form unpremultiplies, which loses colours without alpha (additive light). So matrices without it
    // are not multiplied if the product would need it.
    const auto divides = [](const ColorMatrix& one) { return one.form() == Form::General; };
    // For example, a diagonal matrix with alpha factor 0.5 followed by a 3x3 mix of colours:
    // neither is General, but the product has both an alpha factor and mixed colours, which only
    // General can hold.
    if (divides(both) && !divides(m) && !divides(below->value_)) return make<ColorMatrixNode>(std::move(target), m);
    Ref<Node> source = adopt_child(*below);
    // A matrix and its inverse cancel, such as factors of 2 followed by factors of 0.5, and both
    // nodes disappear.
    if (both.is_identity()) return source;
    return make<ColorMatrixNode>(std::move(source), both);
  });
}

// By form: the kernel, how the program digest names it, and how it prints.
static const struct {
  const ColorKernel& kernel;
  const char* digest;
  const char* name;
} kForms[] = {
    {_vl_colormatrix_rrra, "builtin_colormatrix_rrra", "color_matrix_rrra"},
    {_vl_colormatrixdiag, "builtin_colormatrixdiag", "color_matrix_diag"},
    {_vl_colormatrixdiag4, "builtin_colormatrixdiag4", "color_matrix_diag4"},
    {_vl_colormatrix3x1, "builtin_colormatrix3x1", "color_matrix_3x1"},
    {_vl_colormatrix3x3, "builtin_colormatrix3x3", "color_matrix_"},
    {_vl_colormatrix3x4, "builtin_colormatrix3x4", "color_matrix_"},
    {_vl_colormatrix, "builtin_colormatrix", "color_matrix"},
};
// The form's value is the index, so the rows of kForms must stay in the order of the enumerators,
// with one row for each.
static const auto& row_of(Form form) { return kForms[static_cast<size_t>(form)]; }

// Passes the coefficients by column: vector j holds what input component j adds to each output
// component. The arguments must match the kernel of the same form in number and order.
Ref<Node> ColorMatrixNode::convert_to_kernel_node(Context&) {
  const ColorMatrix& m = value_;
  const auto v = [](double x) { return static_cast<float>(x); };
  const auto column = [&](size_t j) {
    return make<Vector>(v(m.rows[0][j]), v(m.rows[1][j]), v(m.rows[2][j]), v(m.rows[3][j]));
  };
  const auto column3 = [&](size_t j) { return make<Vector>(v(m.rows[0][j]), v(m.rows[1][j]), v(m.rows[2][j])); };
  // The row's sum is the factor for a pixel with equal components. It is passed in place of the
  // green coefficient, which is the sum less the other two. Snapping a sum such as 0.9999999 to 1
  // keeps gray from drifting through rounding.
  const auto gray = [&](size_t i) {  // what becomes of it
    const double sum = m.rows[i][0] + m.rows[i][1] + m.rows[i][2];
    return v(std::fabs(sum - 1) < 1e-6 ? 1 : sum);
  };
  // The fourth place is free for the bias, because M3x4 leaves alpha as it is.
  const auto biased = [&](size_t j) {
    return make<Vector>(v(m.rows[0][j]), v(m.rows[1][j]), v(m.rows[2][j]), v(m.bias[j]));
  };
  const Form form = m.form();
  const ColorKernel& kernel = row_of(form).kernel;
  switch (form) {
    // The form alone fixes the result, so there are no coefficients to pass.
    case Form::RRRA: return color_kernel(kernel, *this);
    case Form::Diagonal:
      return color_kernel(kernel, *this, {make<Vector>(v(m.rows[0][0]), v(m.rows[1][1]), v(m.rows[2][2]))});
    case Form::Diagonal4: {
      // Over premultiplied samples the alpha factor scales the colours too.
      const double a = m.rows[3][3];
      // Factors of 2, 1, 1 and alpha 0.5 are passed as 1, 0.5, 0.5, 0.5.
      return color_kernel(kernel, *this,
                          {make<Vector>(v(m.rows[0][0] * a), v(m.rows[1][1] * a), v(m.rows[2][2] * a), v(a))});
    }
    // The three colour rows are alike, so one stands for all. A row of 0.25, 0.5, 0.25 is passed
    // as 0.25, 1, 0.25.
    case Form::M3x1: return color_kernel(kernel, *this, {make<Vector>(v(m.rows[1][0]), gray(1), v(m.rows[1][2]))});
    case Form::M3x3:
      return color_kernel(kernel, *this, {column3(0), make<Vector>(gray(0), gray(1), gray(2)), column3(2)});
    case Form::M3x4: return color_kernel(kernel, *this, {biased(0), biased(1), biased(2)});
    case Form::General: break;
  }
  return color_kernel(kernel, *this,
                      {column(0), column(1), column(2), column(3),
                       make<Vector>(v(m.bias[0]), v(m.bias[1]), v(m.bias[2]), v(m.bias[3]))});
}

// Only the form enters the hash, not the coefficients: these are arguments of the kernel, so
// matrices of one form can share a program.
void ColorMatrixNode::add_to_kernel_hash(XXHashHelper& hash) const { hash.addstr(row_of(value_.form()).digest); }

std::string ColorMatrixNode::name() const {
  const Form form = value_.form();
  const std::string name = row_of(form).name;
  if (form == Form::M3x3) return name + name_matrix_3x3(value_);
  if (form == Form::M3x4) return name + name_matrix_3x4(value_);
  // A General matrix is also 4x3 if alpha stays as it is and there is no bias, but a colour row
  // draws on alpha.
  return form == Form::General && value_.is_4x3() ? name + "_4x3" : name;
}

void ColorMatrixNode::print_for_graph_short(FILE* f) const { fprintf(f, "%s", name()); }

void ColorMatrixNode::print_for_graph_core(FILE* f, const NodeText& how) const {
  const char* gap = how.compact ? " " : "\n";
  const ColorMatrix& m = value_;
  fprintf(f, "%s", name());
  const auto row = [&](const char* name, const ColorMatrix::Row& r, bool alpha) {
    fprintf(f, "%s%s=[%g %g %g", gap, name, r[0], r[1], r[2]);
    if (alpha) fprintf(f, " %g", r[3]);
    std::fputc(']', f);
  };
  switch (const Form form = m.form()) {
    case Form::RRRA: return;
    case Form::Diagonal: return fprintf(f, "%s[%g, %g, %g]", gap, m.rows[0][0], m.rows[1][1], m.rows[2][2]);
    case Form::Diagonal4:
      return fprintf(f, "%s[%g, %g, %g, %g]", gap, m.rows[0][0], m.rows[1][1], m.rows[2][2], m.rows[3][3]);
    // Prints the true green coefficient, not the row sum that the kernel gets.
    case Form::M3x1: return fprintf(f, "%s[%g, %g, %g]", gap, m.rows[1][0], m.rows[1][1], m.rows[1][2]);
    case Form::M3x3:
    case Form::M3x4:
    case Form::General: {
      const bool alpha = form == Form::General;
      row("r", m.rows[0], alpha);
      row("g", m.rows[1], alpha);
      row("b", m.rows[2], alpha);
      // The alpha row and the bias are left out for a 4x3 matrix, where they are those of the
      // identity. M3x4 shows its bias but no alpha column.
      if (alpha && !m.is_4x3()) row("a", m.rows[3], true);
      if (form == Form::M3x4 || (alpha && !m.is_4x3())) row("bias", m.bias, alpha);
    }
  }
}

}  // namespace VL
