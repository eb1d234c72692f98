// Matrices as columns.
#pragma once
#include "math.h"

namespace quarn {
// Stores a matrix as C columns of R elements, so m[i] is a whole column and m[i][j] the element in
// row j of it. The products build on each other: matrix times matrix applies matrix times vector
// to each column, and the compound operators call the plain ones and assign the result. The type
// names give columns first, so float4x3 has four columns of three elements. The last macro repeats
// these names in the global namespace.
template <class E, int C, int R>
struct matrix {
  typedef vec<E, R> column;
  column columns[C];

  constexpr matrix() = default;
  // Puts d on the diagonal and zero elsewhere, for shapes that are not square too: float2x3(1) has
  // the columns {1, 0, 0} and {0, 1, 0}.
  QRN_INLINE explicit matrix(E d) {
    for (int i = 0; i < C; i++)
      for (int j = 0; j < R; j++) columns[i][j] = i == j ? d : (E)0;
  }
  constexpr QRN_INLINE matrix(column a, column b)
    requires(C == 2)
      : columns{a, b} {}
  constexpr QRN_INLINE matrix(column a, column b, column c)
    requires(C == 3)
      : columns{a, b, c} {}
  constexpr QRN_INLINE matrix(column a, column b, column c, column d)
    requires(C == 4)
      : columns{a, b, c, d} {}
  // Takes the elements column by column. With R = 3, all[4] goes to columns[1][1].
  template <class... A>
  QRN_INLINE explicit matrix(E a, E b, E c, E d, A... more)
    requires(4 + sizeof...(A) == C * R)
  {
    E all[] = {a, b, c, d, (E)more...};
    for (int i = 0; i < C * R; i++) columns[i / R][i % R] = all[i];
  }
  // Changes the element type only. Both matrices must have the same shape.
  template <class F>
  QRN_INLINE explicit matrix(const matrix<F, C, R>& m) {
    for (int i = 0; i < C; i++) columns[i] = to<column>(m[i]);
  }
  constexpr QRN_INLINE column& operator[](int i) { return columns[i]; }
  constexpr QRN_INLINE const column& operator[](int i) const { return columns[i]; }
};
#define QRN_MATRIX                 \
  template <class E, int C, int R> \
  QRN_INLINE
// Adds up the columns of m, weighted by the elements of v. The tests are constexpr because a
// shorter v has no z or w to name.
QRN_MATRIX vec<E, R> operator*(const matrix<E, C, R>& m, vec<E, C> v) {
  vec<E, R> r = m[0] * v.x + m[1] * v.y;
  if constexpr (C > 2) r += m[2] * v.z;
  if constexpr (C > 3) r += m[3] * v.w;
  return r;
}
// Treats v as a row: each result element is the dot product with one column. This equals
// transpose(m) * v without building the transpose.
QRN_MATRIX vec<E, C> operator*(vec<E, R> v, const matrix<E, C, R>& m) {
  if constexpr (C == 2)
    return vec<E, C>{dot(v, m[0]), dot(v, m[1])};
  else if constexpr (C == 3)
    return vec<E, C>{dot(v, m[0]), dot(v, m[1]), dot(v, m[2])};
  else
    return vec<E, C>{dot(v, m[0]), dot(v, m[1]), dot(v, m[2]), dot(v, m[3])};
}
// Column i of the product is a applied to column i of b, so b needs as many rows as a has columns:
// float3x2 * float4x3 gives float4x2.
template <class E, int C, int R, int D>
QRN_INLINE matrix<E, D, R> operator*(const matrix<E, C, R>& a, const matrix<E, D, C>& b) {
  matrix<E, D, R> r;
  for (int i = 0; i < D; i++) r[i] = a * b[i];
  return r;
}
QRN_MATRIX matrix<E, C, R> operator*(matrix<E, C, R> m, E s) {
  for (int i = 0; i < C; i++) m[i] *= s;
  return m;
}
QRN_MATRIX matrix<E, C, R> operator*(E s, matrix<E, C, R> m) { return m * s; }
QRN_MATRIX matrix<E, C, R> operator+(matrix<E, C, R> a, const matrix<E, C, R>& b) {
  for (int i = 0; i < C; i++) a[i] += b[i];
  return a;
}
QRN_MATRIX matrix<E, C, R> operator-(matrix<E, C, R> a, const matrix<E, C, R>& b) {
  for (int i = 0; i < C; i++) a[i] -= b[i];
  return a;
}
// Multiplies x from the right. The product is complete before the assignment, so m *= m works. A
// matrix x must be square, or the product would have another shape than m.
template <class E, int C, int R, class X>
QRN_INLINE matrix<E, C, R>& operator*=(matrix<E, C, R>& m, const X& x) {
  return m = m * x;
}
template <class E, int N>
QRN_INLINE vec<E, N>& operator*=(vec<E, N>& v, const matrix<E, N, N>& m) {
  return v = v * m;
}
QRN_MATRIX matrix<E, C, R>& operator+=(matrix<E, C, R>& a, const matrix<E, C, R>& b) { return a = a + b; }
QRN_MATRIX matrix<E, C, R>& operator-=(matrix<E, C, R>& a, const matrix<E, C, R>& b) { return a = a - b; }
QRN_MATRIX matrix<E, R, C> transpose(const matrix<E, C, R>& m) {
  matrix<E, R, C> r;
  for (int i = 0; i < R; i++)
    for (int j = 0; j < C; j++) r[i][j] = m[j][i];
  return r;
}
// For the columns {1, 2} and {3, 4} this gives 1 * 4 - 3 * 2 = -2.
template <class E>
QRN_INLINE E determinant(const matrix<E, 2, 2>& m) {
  return m[0].x * m[1].y - m[1].x * m[0].y;
}
// The triple product of the columns, which is the signed volume they span.
template <class E>
QRN_INLINE E determinant(const matrix<E, 3, 3>& m) {
  return dot(m[0], cross(m[1], m[2]));
}
// Expands along the first row: each x is multiplied by the 3x3 determinant of the other columns'
// yzw, with alternating signs.
template <class E>
QRN_INLINE E determinant(const matrix<E, 4, 4>& m) {
  vec<E, 4> a = m[0], b = m[1], c = m[2], d = m[3];
  return a.x * dot(b.yzw, cross(c.yzw, d.yzw)) - b.x * dot(a.yzw, cross(c.yzw, d.yzw)) +
         c.x * dot(a.yzw, cross(b.yzw, d.yzw)) - d.x * dot(a.yzw, cross(b.yzw, c.yzw));
}
#undef QRN_MATRIX
#define QRN_MATRICES(T)           \
  typedef matrix<T, 2, 2> T##2x2; \
  typedef matrix<T, 2, 3> T##2x3; \
  typedef matrix<T, 2, 4> T##2x4; \
  typedef matrix<T, 3, 2> T##3x2; \
  typedef matrix<T, 3, 3> T##3x3; \
  typedef matrix<T, 3, 4> T##3x4; \
  typedef matrix<T, 4, 2> T##4x2; \
  typedef matrix<T, 4, 3> T##4x3; \
  typedef matrix<T, 4, 4> T##4x4;
QRN_MATRICES(float) QRN_MATRICES(half)
#undef QRN_MATRICES
}  // namespace quarn
#define QRN_GLOBAL(T)  \
  using quarn::T##2x2; \
  using quarn::T##2x3; \
  using quarn::T##2x4; \
  using quarn::T##3x2; \
  using quarn::T##3x3; \
  using quarn::T##3x4; \
  using quarn::T##4x2; \
  using quarn::T##4x3; \
  using quarn::T##4x4;
QRN_GLOBAL(float) QRN_GLOBAL(half)
#undef QRN_GLOBAL
