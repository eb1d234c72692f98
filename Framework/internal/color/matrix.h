// A small matrix of doubles, at most 5 × 5. It lives in place, so matrices are passed and returned by value.
#pragma once
#include <cstdint>
#include <initializer_list>

namespace VL {

// One row. Elements outside the matrix read as 0, and writing to them does nothing.
class CMatrixRow {
 public:
  CMatrixRow(double* first, uint32_t length) : first_(first), length_(length) {}
  double& operator[](uint32_t column) const;

 private:
  double* first_;
  uint32_t length_;
};

// An operation that has no result gives an empty matrix of 0 × 0; so does a size that is too large.
class CMatrix {
 public:
  static constexpr uint32_t kLargest = 5;
  CMatrix() = default;
  CMatrix(uint32_t rows, uint32_t columns);  // zeros
  CMatrix(uint32_t rows, uint32_t columns, const double* byRows);
  CMatrix(uint32_t rows, uint32_t columns, std::initializer_list<double> byRows);  // zeros where values are missing
  static CMatrix identityMatrix(uint32_t size);
  static CMatrix diagonalMatrix(uint32_t size, std::initializer_list<double>);

  uint32_t rowCount() const { return rows_; }
  uint32_t columnCount() const { return columns_; }
  CMatrixRow operator[](uint32_t row) { return {row < rows_ ? at(row, 0) : nullptr, columns_}; }
  double operator()(uint32_t row, uint32_t column) const {
    return row < rows_ && column < columns_ ? elements_[row * columns_ + column] : 0;
  }

  CMatrix operator*(const CMatrix&) const;
  CMatrix operator+(const CMatrix&) const;
  CMatrix transpose() const;
  CMatrix inverse() const;  // of 3 × 3; the left pseudo-inverse of other matrices with three columns
  bool isNearIdentity(double tolerance) const;

 private:
  double* at(uint32_t row, uint32_t column) { return elements_ + row * columns_ + column; }
  uint32_t rows_ = 0, columns_ = 0;
  double elements_[kLargest * kLargest] = {};
};

}  // namespace VL
