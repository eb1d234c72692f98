/*
 * Classifies colour matrices and multiplies them. The predicates compare coefficients with a small
 * tolerance, and form() combines them to find the most specific form that can hold a matrix. The
 * matrices act on unpremultiplied colours, which decides what keeps_means() accepts.
 */
#include "graph/nodes/color-matrix.h"

#include <algorithm>
#include <cmath>

namespace VL {

// A factor of 1.0002 counts as 1, but 1.0004 doesn't.
static bool near(double x, double y) { return std::fabs(x - y) < 0.0003; }
static bool near(const ColorMatrix::Row& x, const ColorMatrix::Row& y) {
  return std::ranges::equal(x, y, [](double a, double b) { return near(a, b); });
}
static bool none(const ColorMatrix::Row& row) { return near(row, ColorMatrix::Row{}); }
static constexpr ColorMatrix::Row kRed{1, 0, 0, 0}, kAlpha{0, 0, 0, 1};

bool ColorMatrix::is_biased() const { return !none(bias); }
bool ColorMatrix::is_alpha_biased() const { return !near(bias[3], 0); }
bool ColorMatrix::is_alpha_one() const { return none(rows[3]) && near(bias[3], 1); }
bool ColorMatrix::is_alpha_preserving() const { return near(rows[3], kAlpha) && !is_alpha_biased(); }
bool ColorMatrix::is_4x3() const { return near(rows[3], kAlpha) && !is_biased(); }
bool ColorMatrix::is_rrra() const {
  return near(rows[0], kRed) && near(rows[1], kRed) && near(rows[2], kRed) && is_4x3();
}

// Tells whether the matrix is linear over premultiplied samples. The new colours are multiplied by
// the new alpha, so a colour term taken from alpha grows with its square: halfway between alpha 0
// and 1 it gives 0.25 instead of 0.5. If alpha is 1 everywhere, such a term is constant and does
// no harm. Alpha made from colours varies even then.
bool ColorMatrix::keeps_means(bool opaque) const {
  const bool alphaOfColors = !near(rows[3][0], 0) || !near(rows[3][1], 0) || !near(rows[3][2], 0);
  const bool colorsOfAlpha = !near(rows[0][3], 0) || !near(rows[1][3], 0) || !near(rows[2][3], 0);
  return !alphaOfColors && (opaque || (!colorsOfAlpha && !is_alpha_biased()));
}

static bool is_diagonal4(const ColorMatrix& m) {
  for (size_t i = 0; i < 4; ++i)
    for (size_t j = 0; j < 4; ++j)
      if (i != j && !near(m.rows[i][j], 0)) return false;
  return !m.is_biased();
}

bool ColorMatrix::is_identity() const {
  return is_diagonal4(*this) && near(rows[0][0], 1) && near(rows[1][1], 1) && near(rows[2][2], 1) &&
         near(rows[3][3], 1);
}

// The order matters. RRRA also has three equal rows and would pass for M3x1, and a diagonal matrix
// that keeps alpha would pass for M3x3.
ColorMatrix::Form ColorMatrix::form() const {
  if (is_rrra()) return Form::RRRA;
  if (is_diagonal4(*this)) return near(rows[3][3], 1) ? Form::Diagonal : Form::Diagonal4;
  const bool colourOnly = near(rows[0][3], 0) && near(rows[1][3], 0) && near(rows[2][3], 0) && is_alpha_preserving();
  if (!colourOnly) return Form::General;
  // Must precede the test for equal rows, as M3x1 and M3x3 carry no bias.
  if (is_biased()) return Form::M3x4;
  return near(rows[0], rows[1]) && near(rows[1], rows[2]) ? Form::M3x1 : Form::M3x3;
}

// The first bias passes through the second matrix: doubling and adding 0.1, then doubling and
// adding 0.2, gives a factor of 4 and a bias of 0.4.
ColorMatrix operator*(const ColorMatrix& second, const ColorMatrix& first) {
  ColorMatrix m;
  for (size_t i = 0; i < 4; ++i) {
    m.bias[i] = second.bias[i];
    for (size_t k = 0; k < 4; ++k) m.bias[i] += second.rows[i][k] * first.bias[k];
    for (size_t j = 0; j < 4; ++j) {
      m.rows[i][j] = 0;
      for (size_t k = 0; k < 4; ++k) m.rows[i][j] += second.rows[i][k] * first.rows[k][j];
    }
  }
  return m;
}

}  // namespace VL
