// The numbers of a kernel's argument: a scalar, a vector, a matrix, or a matrix and a rectangle.
#pragma once
#include <span>

#include "core/geometry.h"
#include "core/object.h"

namespace VL {

class Vector final : public Object, InstanceCounted<Type::Vector> {
 public:
  static constexpr Type kType = Type::Vector;

  explicit Vector(float x);
  Vector(float x, float y);
  Vector(float x, float y, float z);
  Vector(float x, float y, float z, float w);
  explicit Vector(const LXRect&);  // x, y, width, height; the infinite rectangle has infinite values
  explicit Vector(const Affine&);  // the matrix by rows, nine values
  explicit Vector(const LXAffineTransform& m) : Vector(Affine(m)) {}
  Vector(const Affine&, const LXRect&);             // the matrix, then the rectangle
  Vector(const double* values, size_t count);       // at most 16
  explicit Vector(std::span<const int32_t> whole);  // at most four, for integer arguments

  void clone(const Vector& other);  // copies the other's numbers

  Type type() const override { return kType; }
  std::string description() const override;
  void print(FILE*, int indent) const override;

  Affine affine() const;  // for a vector that holds a matrix
  // Write the numbers as kernel arguments are stored: each row of a matrix is followed by a 0. They return how
  // many were written.
  size_t copy_to(float*) const;
  size_t copy_to(uint16_t* halves) const;

  uint32_t count = 0;
  float values[16] = {};
  int32_t whole[4] = {};  // exact integers, even where a float would round
  mat3 matrix;            // the first nine values; shorter vectors are in the first elements

 private:
  void set(std::initializer_list<double>);
  void set(const double*, size_t count);
};

}  // namespace VL
