// A matrix of doubles, at most 5 × 5. It allocates nothing, so pass and return it by value.
#pragma once
#include <cstdint>
#include <initializer_list>

namespace VL {

// One row. Elements outside the matrix read as 0, and writes to them are ignored.
class CMatrixRow {
 public:
  CMatrixRow(double* first, uint32_t length) : first_(first), length_(length) {}
  double& operator[](uint32_t column) const;

 private:
  double* first_;
  uint32_t length_;
};

// Operations without a result, and sizes that are too large, return an empty matrix (0 × 0).
class CMatrix {
 public:
  static constexpr uint32_t kLargest = 5;
  CMatrix() = default;
  CMatrix(uint32_t rows, uint32_t columns);  // filled with zeros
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
  CMatrix inverse() const;  // for 3 × 3; for other matrices with three columns, the left pseudo-inverse
  bool isNearIdentity(double tolerance) const;

 private:
  double* at(uint32_t row, uint32_t column) { return elements_ + row * columns_ + column; }
  uint32_t rows_ = 0, columns_ = 0;
  double elements_[kLargest * kLargest] = {};
};

}  // namespace VL
