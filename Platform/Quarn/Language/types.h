// Scalars, vectors and their conversions.
#pragma once
#include "abi.h"
// Builds the scalar and vector types of the shading language on Clang's extended vectors. vec goes
// from an element type and a count to a type, and shape goes back from a type to both; the
// conversions use shape to tell vectors from scalars. QRN_VECTORS defines the vectors for one
// element type together with their shapes and make functions, and QRN_GLOBAL makes them visible
// outside the namespace. A vector type without a shape specialization would be taken for a scalar.
#define QRN_INLINE inline __attribute__((always_inline))

namespace quarn {
typedef unsigned char uchar;
typedef unsigned short ushort;
typedef unsigned int uint;
typedef unsigned long ulong;
typedef _Float16 half;
typedef unsigned long size_t;

// What a type is made of: element, number of elements, the vector of n elements.
template <class E, int N>
struct vector_of {
  // Extended vectors bring operators that work element by element and names such as .yzw. Three
  // elements take the space of four, so a float3 has 16 bytes.
  typedef E type __attribute__((ext_vector_type(N)));
};
// One element is the plain scalar, not a vector of length 1, so templates written with vec also
// serve scalars.
template <class E>
struct vector_of<E, 1> {
  typedef E type;
};
// The compiler can't deduce E and N through this alias. A function that takes a vec must get them
// from another argument, as the matrix operators do, or take the whole type and ask shape.
template <class E, int N>
using vec = typename vector_of<E, N>::type;
template <class V>
struct shape {
  // The default for types without a specialization: one element, which is the type itself.
  enum { n = 1 };
  typedef V e;
};
template <class V>
using element = typename shape<V>::e;
// The same number of elements with another element type: like<float3, uint> is uint3, and
// like<float, uint> is uint.
template <class V, class E>
using like = vec<E, shape<V>::n>;

// Qualifiers count: const float and float are different here.
template <class A, class B>
struct is_same {
  enum { value = 0 };
};
template <class A>
struct is_same<A, A> {
  enum { value = 1 };
};
// Only float and half count; double gives 0.
template <class E>
struct is_floating {
  enum { value = is_same<E, float>::value || is_same<E, half>::value };
};

// Converts scalars and vectors to any shape, element by element. A scalar fills a vector.
template <class V, class X>
constexpr QRN_INLINE V to(X x) {
  // Two vectors must have equally many elements, as __builtin_convertvector demands. A scalar is
  // converted to the element type before it is spread, so to<int3>(2.7f) gives {2, 2, 2}.
  if constexpr (is_same<V, X>::value)
    return x;
  else if constexpr (shape<V>::n > 1 && shape<X>::n > 1)
    return __builtin_convertvector(x, V);
  else if constexpr (shape<V>::n > 1)
    return (V)(element<V>)x;
  else
    return (V)x;
}
template <class V, class X>
QRN_INLINE V cast(X&& x) {
  // X may be a reference or const, for which shape has no specialization. Without this step a
  // float3 variable would count as a scalar.
  typedef __remove_cvref(X) U;
  if constexpr (shape<V>::n > 1 && shape<U>::n > 1)
    return __builtin_convertvector(x, V);
  else
    return static_cast<V>(x);
}
// Keeps the bits and changes only the type, so both types must have the same size:
// as_type<uint>(1.f) is 0x3f800000, where to<uint>(1.f) is 1.
template <class V, class X>
QRN_INLINE V as_type(X x) {
  return __builtin_bit_cast(V, x);
}

// T must be a single word, since it is pasted into names; that is why uint and the like are
// defined above. The make functions with several arguments cover the ways to split a vector into
// scalars and shorter vectors. The templates with one argument convert a vector of the same length
// or fill all elements with a scalar: make_float3(1) gives {1, 1, 1}.
#define QRN_VECTORS(T)                                                                        \
  typedef vec<T, 2> T##2;                                                                     \
  typedef vec<T, 3> T##3;                                                                     \
  typedef vec<T, 4> T##4;                                                                     \
  template <>                                                                                 \
  struct shape<T##2> {                                                                        \
    enum { n = 2 };                                                                           \
    typedef T e;                                                                              \
  };                                                                                          \
  template <>                                                                                 \
  struct shape<T##3> {                                                                        \
    enum { n = 3 };                                                                           \
    typedef T e;                                                                              \
  };                                                                                          \
  template <>                                                                                 \
  struct shape<T##4> {                                                                        \
    enum { n = 4 };                                                                           \
    typedef T e;                                                                              \
  };                                                                                          \
  constexpr QRN_INLINE T##2 make_##T##2(T a, T b) { return T##2 {a, b}; }                     \
  constexpr QRN_INLINE T##3 make_##T##3(T a, T b, T c) { return T##3 {a, b, c}; }             \
  constexpr QRN_INLINE T##3 make_##T##3(T##2 a, T b) { return T##3 {a.x, a.y, b}; }           \
  constexpr QRN_INLINE T##3 make_##T##3(T a, T##2 b) { return T##3 {a, b.x, b.y}; }           \
  constexpr QRN_INLINE T##4 make_##T##4(T a, T b, T c, T d) { return T##4 {a, b, c, d}; }     \
  constexpr QRN_INLINE T##4 make_##T##4(T##3 a, T b) { return T##4 {a.x, a.y, a.z, b}; }      \
  constexpr QRN_INLINE T##4 make_##T##4(T a, T##3 b) { return T##4 {a, b.x, b.y, b.z}; }      \
  constexpr QRN_INLINE T##4 make_##T##4(T##2 a, T##2 b) { return T##4 {a.x, a.y, b.x, b.y}; } \
  constexpr QRN_INLINE T##4 make_##T##4(T##2 a, T b, T c) { return T##4 {a.x, a.y, b, c}; }   \
  constexpr QRN_INLINE T##4 make_##T##4(T a, T##2 b, T c) { return T##4 {a, b.x, b.y, c}; }   \
  constexpr QRN_INLINE T##4 make_##T##4(T a, T b, T##2 c) { return T##4 {a, b, c.x, c.y}; }   \
  template <class X>                                                                          \
  constexpr QRN_INLINE T##2 make_##T##2(X x) {                                                \
    return to<T##2>(x);                                                                       \
  }                                                                                           \
  template <class X>                                                                          \
  constexpr QRN_INLINE T##3 make_##T##3(X x) {                                                \
    return to<T##3>(x);                                                                       \
  }                                                                                           \
  template <class X>                                                                          \
  constexpr QRN_INLINE T##4 make_##T##4(X x) {                                                \
    return to<T##4>(x);                                                                       \
  }
QRN_VECTORS(char)
QRN_VECTORS(uchar)
QRN_VECTORS(short)
QRN_VECTORS(ushort)
QRN_VECTORS(int)
QRN_VECTORS(uint)
QRN_VECTORS(long) QRN_VECTORS(ulong) QRN_VECTORS(half) QRN_VECTORS(float)
#undef QRN_VECTORS
    // Comparisons of vectors give all bits or none in each element.
    typedef int2 bool2;
// These are the int vectors themselves, so a true element reads as -1, not 1, and overloads can't
// tell bool3 from int3.
typedef int3 bool3;
typedef int4 bool4;

// The type in which two arguments meet: the vector if there is one, else what arithmetic gives.
template <class A, class B, bool V = (shape<A>::n > 1), bool W = (shape<B>::n > 1)>
struct meeting {
  // Serves every A that is a vector, also when B is one; then A decides.
  typedef A type;
};
template <class A, class B>
struct meeting<A, B, false, true> {
  typedef B type;
};
// Two different scalars follow the usual arithmetic: half and float meet in float, int and uint in
// uint.
template <class A, class B>
struct meeting<A, B, false, false> {
  typedef decltype(A() + B()) type;
};
// Equal scalars keep their type. The sum above would promote small integers, turning two uchar
// into int.
template <class A>
struct meeting<A, A, false, false> {
  typedef A type;
};
template <class A, class B>
using meet = typename meeting<A, B>::type;
}  // namespace quarn

// Needs the names that QRN_VECTORS defined, so a type must be listed there before it is used here.
#define QRN_GLOBAL(T)       \
  using quarn::T##2;        \
  using quarn::T##3;        \
  using quarn::T##4;        \
  using quarn::make_##T##2; \
  using quarn::make_##T##3; \
  using quarn::make_##T##4;
using quarn::bool2;
using quarn::bool3;
using quarn::bool4;
using quarn::half;
using quarn::uchar;
using quarn::uint;
using quarn::ulong;
using quarn::ushort;
QRN_GLOBAL(char)
QRN_GLOBAL(uchar)
QRN_GLOBAL(short)
QRN_GLOBAL(ushort)
QRN_GLOBAL(int)
QRN_GLOBAL(uint)
QRN_GLOBAL(long) QRN_GLOBAL(ulong) QRN_GLOBAL(half) QRN_GLOBAL(float)
#undef QRN_GLOBAL
    constexpr half
    operator""h(long double v) {
  return (half)v;
}
constexpr half operator""h(unsigned long long v) { return (half)v; }
