/*
 * Does arithmetic on small matrices whose elements lie by rows at the start of a fixed array. An
 * operation builds its result in a new matrix and leaves its operands unchanged. If sizes don't
 * fit, the result is empty, and later products, sums and inversions pass that on, so a chain of
 * them can be tested once at its end.
 */
#include "color/matrix.h"

#include <algorithm>
#include <cmath>

#include "Lattix/Color/Matrix3.h"

namespace VL {

double& CMatrixRow::operator[](uint32_t column) const {
  static thread_local double outside;
  if (first_ && column < length_) return first_[column];
  // Clearing it on access hides what an earlier write left there.
  return outside = 0;
}

CMatrix::CMatrix(uint32_t rows, uint32_t columns) {
  if (rows <= kLargest && columns <= kLargest) rows_ = rows, columns_ = columns;
}
CMatrix::CMatrix(uint32_t rows, uint32_t columns, const double* v) : CMatrix(rows, columns) {
  std::copy_n(v, rows_ * columns_, elements_);
}
CMatrix::CMatrix(uint32_t rows, uint32_t columns, std::initializer_list<double> v) : CMatrix(rows, columns) {
  std::copy_n(v.begin(), std::min<size_t>(v.size(), rows_ * columns_), elements_);
}

CMatrix CMatrix::diagonalMatrix(uint32_t size, std::initializer_list<double> v) {
  CMatrix m(size, size);
  for (uint32_t i = 0; i < std::min<size_t>(m.rows_, v.size()); i++) *m.at(i, i) = v.begin()[i];
  return m;
}
// Five ones are enough for the largest size; smaller matrices use the first few.
CMatrix CMatrix::identityMatrix(uint32_t size) { return diagonalMatrix(size, {1, 1, 1, 1, 1}); }

CMatrix CMatrix::operator*(const CMatrix& b) const {
  if (columns_ != b.rows_) return {};
  CMatrix r(rows_, b.columns_);
  for (uint32_t i = 0; i < r.rows_; i++)
    for (uint32_t j = 0; j < r.columns_; j++)
      for (uint32_t k = 0; k < columns_; k++) *r.at(i, j) += (*this)(i, k) * b(k, j);
  return r;
}

CMatrix CMatrix::operator+(const CMatrix& b) const {
  if (rows_ != b.rows_ || columns_ != b.columns_) return {};
  CMatrix r = *this;
  for (uint32_t i = 0; i < rows_ * columns_; i++) r.elements_[i] += b.elements_[i];
  return r;
}

CMatrix CMatrix::transpose() const {
  CMatrix r(columns_, rows_);
  for (uint32_t i = 0; i < r.rows_; i++)
    for (uint32_t j = 0; j < r.columns_; j++) *r.at(i, j) = (*this)(j, i);
  return r;
}

CMatrix CMatrix::inverse() const {
  // For a 4 × 3 matrix the product with its transpose is 3 × 3, so the recursion ends after one
  // step and the result is 3 × 4.
  if (rows_ != columns_) return (transpose() * *this).inverse() * transpose();
  if (rows_ != 3) return {};
  LXMatrix3 m, inverse;
  std::copy_n(elements_, 9, m.begin());
  const double determinant =
      m[0] * (m[4] * m[8] - m[5] * m[7]) - m[1] * (m[3] * m[8] - m[5] * m[6]) + m[2] * (m[3] * m[7] - m[4] * m[6]);
  // The limit is absolute, so small scales count as singular too: 1e-4 along the diagonal gives a
  // determinant of 1e-12.
  if (std::fabs(determinant) < 1e-10 || !LXMatrix3Invert(m, inverse)) return {};
  return {3, 3, inverse.data()};
}

bool CMatrix::isNearIdentity(double tolerance) const {
  if (rows_ != columns_) return false;
  // The negated comparison makes NaN elements fail.
  for (uint32_t i = 0; i < rows_; i++)
    for (uint32_t j = 0; j < columns_; j++)
      if (!(std::fabs((*this)(i, j) - (i == j)) < tolerance)) return false;
  return true;
}

}  // namespace VL
