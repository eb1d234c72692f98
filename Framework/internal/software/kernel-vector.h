// Vector constructors, swizzles and indexing for kernel texts. Generated code calls them by the kernel
// language's names.
#pragma once
#include <cstddef>
#include <type_traits>

#include "core/vec.h"

namespace vlk {

// The constructors assemble vectors from scalars and shorter vectors, or cut longer ones down.
// lane() picks a component by a constant index and is the basis of swizzle() and assign(), while
// at() takes an index known at run time. select() and the integer functions at the end give
// expressions a defined result for each input. Most functions are overloaded by argument type, so
// generated code can use one name for all sizes.
VL_INLINE vec2 make_vec2(float a) { return {a, a}; }
VL_INLINE vec2 make_vec2(float a, float b) { return {a, b}; }
VL_INLINE vec2 make_vec2(vec2 a) { return a; }
VL_INLINE vec2 make_vec2(vec3 a) { return {a.x, a.y}; }
VL_INLINE vec2 make_vec2(vec4 a) { return {a.x, a.y}; }
VL_INLINE vec3 make_vec3(float a) { return {a, a, a}; }
VL_INLINE vec3 make_vec3(float a, float b, float c) { return {a, b, c}; }
VL_INLINE vec3 make_vec3(vec2 a, float b) { return {a.x, a.y, b}; }
VL_INLINE vec3 make_vec3(float a, vec2 b) { return {a, b.x, b.y}; }
VL_INLINE vec3 make_vec3(vec3 a) { return a; }
VL_INLINE vec3 make_vec3(vec4 a) { return {a.x, a.y, a.z}; }
// A single scalar fills all components, w included. The macros in kernel-math.h form these names
// by appending the type to make_, so the names must keep this pattern.
VL_INLINE vec4 make_vec4(float a) { return {a, a, a, a}; }
VL_INLINE vec4 make_vec4(float a, float b, float c, float d) { return {a, b, c, d}; }
VL_INLINE vec4 make_vec4(vec2 a, float b, float c) { return {a.x, a.y, b, c}; }
VL_INLINE vec4 make_vec4(float a, vec2 b, float c) { return {a, b.x, b.y, c}; }
VL_INLINE vec4 make_vec4(float a, float b, vec2 c) { return {a, b, c.x, c.y}; }
VL_INLINE vec4 make_vec4(vec2 a, vec2 b) { return {a.x, a.y, b.x, b.y}; }
VL_INLINE vec4 make_vec4(vec3 a, float b) { return {a.x, a.y, a.z, b}; }
VL_INLINE vec4 make_vec4(float a, vec3 b) { return {a, b.x, b.y, b.z}; }
VL_INLINE vec4 make_vec4(vec4 a) { return a; }

// Component I of a vector or scalar, as a reference.
template <int I, class V>
VL_INLINE auto& lane(V& v) {
  // A scalar has no member x and stands for each of its components, so swizzle<0, 0, 0>(f) makes a
  // vec3 of equal values.
  if constexpr (requires { v.x; }) {
    // Must be decided at compile time: a plain `if` would name v.z for a vec2 too and not compile.
    if constexpr (I == 0)
      return v.x;
    else if constexpr (I == 1)
      return v.y;
    else if constexpr (I == 2)
      return v.z;
    else
      return v.w;
  } else {
    return v;
  }
}

template <int I, class V>
  requires(!std::is_lvalue_reference_v<V>)
VL_INLINE float lane(V&& v) {
  // For temporaries, returning a copy because a reference would outlive them. Here v has a name
  // and is an lvalue, so the call goes to the overload above and doesn't recurse.
  return lane<I>(v);
}

template <int I, int J, class V>
VL_INLINE vec2 swizzle(const V& v) {
  return {lane<I>(v), lane<J>(v)};
}
template <int I, int J, int K, class V>
VL_INLINE vec3 swizzle(const V& v) {
  return {lane<I>(v), lane<J>(v), lane<K>(v)};
}
template <int I, int J, int K, int L, class V>
VL_INLINE vec4 swizzle(const V& v) {
  return {lane<I>(v), lane<J>(v), lane<K>(v), lane<L>(v)};
}

// Assigns to components, as in v.xy = a.
template <int I, int J, class V>
VL_INLINE vec2 assign(V& v, vec2 a) {
  // `a` is a copy, so v.xy = v.yx works: (1, 2) becomes (2, 1). The value returned is the one
  // assigned, not the whole of v.
  lane<I>(v) = a.x, lane<J>(v) = a.y;
  return a;
}
template <int I, int J, int K, class V>
VL_INLINE vec3 assign(V& v, vec3 a) {
  lane<I>(v) = a.x, lane<J>(v) = a.y, lane<K>(v) = a.z;
  return a;
}
template <int I, int J, int K, int L, class V>
VL_INLINE vec4 assign(V& v, vec4 a) {
  lane<I>(v) = a.x, lane<J>(v) = a.y, lane<K>(v) = a.z, lane<L>(v) = a.w;
  return a;
}

// v[i]. Indices out of range are clamped.
template <class T, size_t N>
VL_INLINE T& at(T (&a)[N], int i) {
  // For an array of 4, index 7 reads the last element and -2 the first.
  return a[i < 0 ? 0 : i < int{N} ? i : int{N} - 1];
}
VL_INLINE float& at(vec2& v, int i) { return i <= 0 ? v.x : v.y; }
VL_INLINE float& at(vec3& v, int i) { return i <= 0 ? v.x : i == 1 ? v.y : v.z; }
VL_INLINE float& at(vec4& v, int i) { return i <= 0 ? v.x : i == 1 ? v.y : i == 2 ? v.z : v.w; }
template <class V>
VL_INLINE float at(V&& v, int i) {
  // Calls one of the overloads for named vectors and copies the component out before the temporary
  // ends.
  return at(v, i);
}

// The caller computes both values before the choice, so select() saves no work, and either value
// may be NaN if it isn't chosen.
VL_INLINE float select(bool c, float a, float b) { return c ? a : b; }
VL_INLINE int select(bool c, int a, int b) { return c ? a : b; }
VL_INLINE bool select(bool c, bool a, bool b) { return c ? a : b; }
VL_INLINE vec2 select(bool c, vec2 a, vec2 b) { return {c ? a.x : b.x, c ? a.y : b.y}; }
VL_INLINE vec3 select(bool c, vec3 a, vec3 b) { return {c ? a.x : b.x, c ? a.y : b.y, c ? a.z : b.z}; }
VL_INLINE vec4 select(bool c, vec4 a, vec4 b) { return {c ? a.x : b.x, c ? a.y : b.y, c ? a.z : b.z, c ? a.w : b.w}; }

// Integer conversion and division, without undefined behaviour. NaN becomes 0, integers are divided by 1 instead of 0,
// and results saturate or wrap.
VL_INLINE int make_int(float a) {
  // The upper limit is the largest float below 2^31; 2^31 itself would not fit an int. NaN fails
  // the first comparison and becomes the lower limit, so the cast is defined even before NaN is
  // replaced by 0.
  const float limited = a > -2147483648.0f ? (a < 2147483520.0f ? a : 2147483520.0f) : -2147483648.0f;
  return a == a ? static_cast<int>(limited) : 0;
}
VL_INLINE int quotient(int a, int b) {
  // The smallest int has no positive counterpart, so dividing it by -1 would overflow. Negating as
  // unsigned wraps it to itself.
  return b == 0 ? a : b == -1 ? static_cast<int>(0u - static_cast<unsigned>(a)) : a / b;
}
// Division by 1 or -1 leaves no remainder, which also avoids the overflow of the smallest int %
// -1. Otherwise the sign follows a: -7 and 2 give -1.
VL_INLINE int remainder(int a, int b) { return b == 0 || b == -1 ? 0 : a % b; }

}  // namespace vlk
