// Functions on scalars and vectors. None is taken from a C library, so that every CPU gives the same bits.
#pragma once
#include "types.h"

namespace quarn {
#define QRN_1        \
  template <class T> \
  QRN_INLINE T
#define QRN_2                                       \
  template <class A, class B, class T = meet<A, B>> \
  QRN_INLINE T
#define QRN_3                                                         \
  template <class A, class B, class C, class T = meet<meet<A, B>, C>> \
  QRN_INLINE T

QRN_1 floor(T x) { return __builtin_elementwise_floor(x); }
QRN_1 ceil(T x) { return __builtin_elementwise_ceil(x); }
QRN_1 trunc(T x) { return __builtin_elementwise_trunc(x); }
QRN_1 rint(T x) { return __builtin_elementwise_roundeven(x); }
QRN_1 abs(T x) { return __builtin_elementwise_abs(x); }
QRN_1 fabs(T x) { return __builtin_elementwise_abs(x); }
QRN_1 round(T x) {  // rounds halves away from zero
  T t = trunc(x), d = abs(x - t);
  return t + __builtin_elementwise_copysign(d >= (T)(element<T>)0.5f ? (T)(element<T>)1 : (T)(element<T>)0, x);
}
QRN_1 sqrt(T x) { return __builtin_elementwise_sqrt(x); }
QRN_1 rsqrt(T x) { return (element<T>)1 / sqrt(x); }
QRN_1 fract(T x) { return x - floor(x); }
QRN_1 sign(T x) {
  T one = (T)(element<T>)1, zero = (T)(element<T>)0;
  return x > zero ? one : x < zero ? -one : zero;
}
// If one argument is NaN, the other is returned. For half floats, the compiler's builtins would call the C library for
// each.
QRN_2 min(A a, B b) {
  T x = to<T>(a), y = to<T>(b);
  if constexpr (is_same<element<T>, half>::value)
    return y == y ? (x < y ? x : y) : x;
  else
    return __builtin_elementwise_min(x, y);
}
QRN_2 max(A a, B b) {
  T x = to<T>(a), y = to<T>(b);
  if constexpr (is_same<element<T>, half>::value)
    return y == y ? (x > y ? x : y) : x;
  else
    return __builtin_elementwise_max(x, y);
}
QRN_2 fmin(A a, B b) { return min(a, b); }
QRN_2 fmax(A a, B b) { return max(a, b); }
QRN_2 copysign(A a, B b) { return __builtin_elementwise_copysign(to<T>(a), to<T>(b)); }
QRN_2 fmod(A a, B b) {
  T x = to<T>(a), y = to<T>(b);
  return x - y * trunc(x / y);
}
QRN_2 step(A edge, B x) { return to<T>(x) < to<T>(edge) ? (T)(element<T>)0 : (T)(element<T>)1; }
QRN_3 clamp(A x, B low, C high) { return min(max(to<T>(x), to<T>(low)), to<T>(high)); }
QRN_3 mix(A a, B b, C t) {
  T x = to<T>(a);
  return x + (to<T>(b) - x) * to<T>(t);
}
QRN_3 fma(A a, B b, C c) { return __builtin_elementwise_fma(to<T>(a), to<T>(b), to<T>(c)); }
QRN_3 min3(A a, B b, C c) { return min(min(a, b), c); }
QRN_3 max3(A a, B b, C c) { return max(max(a, b), c); }
QRN_3 median3(A a, B b, C c) { return max(min(a, b), min(max(a, b), c)); }
QRN_1 saturate(T x) { return clamp(x, (element<T>)0, (element<T>)1); }
QRN_3 smoothstep(A low, B high, C x) {
  T l = to<T>(low), t = saturate((to<T>(x) - l) / (to<T>(high) - l));
  return t * t * ((element<T>)3 - (element<T>)2 * t);
}

// Vectors of comparison results.
template <class V>
QRN_INLINE bool any(V v) {
  if constexpr (shape<V>::n == 1)
    return v;
  else if constexpr (shape<V>::n == 2)
    return (v.x | v.y) != 0;
  else if constexpr (shape<V>::n == 3)
    return (v.x | v.y | v.z) != 0;
  else
    return (v.x | v.y | v.z | v.w) != 0;
}
template <class V>
QRN_INLINE bool all(V v) {
  if constexpr (shape<V>::n == 1)
    return v;
  else if constexpr (shape<V>::n == 2)
    return v.x != 0 && v.y != 0;
  else if constexpr (shape<V>::n == 3)
    return v.x != 0 && v.y != 0 && v.z != 0;
  else
    return v.x != 0 && v.y != 0 && v.z != 0 && v.w != 0;
}
template <class T, class C>
QRN_INLINE T select(T no, T yes, C c) {
  if constexpr (shape<C>::n == 1)
    return c ? yes : no;
  else
    return __builtin_convertvector(c, decltype(no < no)) != 0 ? yes : no;
}
template <class T>
QRN_INLINE auto isnan(T x) {
  return x != x;
}
template <class T>
QRN_INLINE auto isinf(T x) {
  return abs(x) == (T)(element<T>)__builtin_inff();
}
template <class T>
QRN_INLINE auto isfinite(T x) {
  return abs(x) < (T)(element<T>)__builtin_inff();
}

template <class V>
QRN_INLINE element<V> dot(V a, V b) {
  V c = a * b;
  if constexpr (shape<V>::n == 1)
    return c;
  else if constexpr (shape<V>::n == 2)
    return c.x + c.y;
  else if constexpr (shape<V>::n == 3)
    return c.x + c.y + c.z;
  else
    return (c.x + c.y) + (c.z + c.w);
}
template <class V>
QRN_INLINE V cross(V a, V b) {
  return a.yzx * b.zxy - a.zxy * b.yzx;
}
template <class V>
QRN_INLINE element<V> length_squared(V v) {
  return dot(v, v);
}
template <class V>
QRN_INLINE element<V> length(V v) {
  if constexpr (shape<V>::n == 1)
    return abs(v);
  else
    return sqrt(dot(v, v));
}
template <class V>
QRN_INLINE element<V> distance(V a, V b) {
  return length(a - b);
}
template <class V>
QRN_INLINE element<V> distance_squared(V a, V b) {
  V d = a - b;
  return dot(d, d);
}
template <class V>
QRN_INLINE V normalize(V v) {
  element<V> d = dot(v, v);
  return v * (d == 0 ? (element<V>)1 : rsqrt(d));  // a vector of zeroes stays as it is
}
template <class V>
QRN_INLINE V reflect(V i, V n) {
  return i - n * (2 * dot(n, i));
}
template <class V>
QRN_INLINE V refract(V i, V n, element<V> eta) {
  element<V> d = dot(n, i), k = 1 - eta * eta * (1 - d * d);
  return k < 0 ? (V)(element<V>)0 : i * eta - n * (eta * d + sqrt(k < 0 ? (element<V>)0 : k));
}
QRN_1 popcount(T x) {
  if constexpr (shape<T>::n == 1)
    return __builtin_popcountg((unsigned long)x & (~0ul >> (64 - 8 * sizeof x)));
  else
    for (int i = 0; i < shape<T>::n; i++) x[i] = popcount(x[i]);
  return x;
}
QRN_INLINE uint clz(uint x) { return x ? __builtin_clz(x) : 32; }
QRN_INLINE uint ctz(uint x) { return x ? __builtin_ctz(x) : 32; }

// Logarithms, powers and trigonometric functions are computed as floats, with errors of a few units in the last place.
// Fused multiply-adds are written out, as every CPU that the device supports has them.
template <class T>
using in_float = like<T, float>;
template <class T>
using in_int = like<T, int>;
template <class F, class... C>
QRN_INLINE F polynomial(F x, float highest, C... lower) {
  F r = highest;
  ((r = __builtin_elementwise_fma(r, x, (F)lower)), ...);
  return r;
}
#define QRN_F(name)                            \
  template <class T>                           \
  QRN_INLINE T name(T x) {                     \
    return to<T>(name##_(to<in_float<T>>(x))); \
  }

// The binary logarithm of positive, finite and normal numbers. The relative error is at most 3e-7; powers of 2 are
// exact.
template <class F>
struct logarithm_parts {
  F whole, m;  // 1 + m lies between the roots of 1/2 and of 2, whatever the number is
  QRN_INLINE explicit logarithm_parts(F x) {
    typedef like<F, uint> U;
    const U b = __builtin_bit_cast(U, x), e = (b - 0x3f3504f3u) & 0xff800000u;
    whole = to<F>((in_int<F>)e >> 23);
    m = __builtin_bit_cast(F, b - e) - 1.f;
  }
  QRN_INLINE F sum() const {
    F p = polynomial(m, -0.145811617f, 0.234042332f, -0.24887687f, 0.287098706f, -0.360239625f, 0.480923235f,
                     -0.721352816f, 1.4426949f);
    return __builtin_elementwise_fma(m, p, whole);
  }
};
template <class F>
QRN_INLINE F ordinary_log2(F x) {
  return logarithm_parts<F>(x).sum();
}
// 2 to the power of x, which must be from -127 to 128. Within 0.5 of these ends the result is zero or infinity. The
// relative error is at most 2e-7.
template <class F>
QRN_INLINE F ordinary_exp2(F x) {
  constexpr float shift = 0x1.8p23f + 127;  // adding this rounds, and leaves the result's exponent in the lowest bits
  F n = x + shift, f = x - (n - shift);
  F p = polynomial(f, 0.00132647273f, 0.00967151299f, 0.0555073358f, 0.240222424f, 0.693147004f, 1.f);
  return p * __builtin_bit_cast(F, __builtin_bit_cast(like<F, uint>, n) << 23);
}
template <class F>
QRN_INLINE F exp2_(F x) {
  x = x < -127.f ? (F)-127.f : x;  // NaN stays
  return ordinary_exp2(x > 128.f ? (F)128.f : x);
}
// The binary logarithm of numbers that are not negative. Denormal ones count as zero.
template <class F>
QRN_INLINE F logarithm(F x) {
  logarithm_parts<F> parts(x);  // special cases are handled while the polynomial is computed
  parts.whole = x <= 1.17549421e-38f ? (F)-__builtin_inff() : parts.whole;
  parts.whole = x <= 3.40282347e+38f ? parts.whole : x;  // infinity and NaN stay
  return parts.sum();
}
template <class F>
QRN_INLINE F log2_(F x) {
  return x < 0.f ? (F)__builtin_nanf("") : logarithm(x);
}
QRN_F(log2) QRN_F(exp2) QRN_1 exp(T x) { return to<T>(exp2_(to<in_float<T>>(x) * 1.44269504f)); }
QRN_1 exp10(T x) { return to<T>(exp2_(to<in_float<T>>(x) * 3.32192809f)); }
QRN_1 log(T x) { return to<T>(log2_(to<in_float<T>>(x)) * 0.693147181f); }
QRN_1 log10(T x) { return to<T>(log2_(to<in_float<T>>(x)) * 0.301029996f); }
// x to the power of y. x must not be negative.
template <class F>
QRN_INLINE F power(F x, F y) {
  return exp2_(y == 0.f ? (F)0.f : y * logarithm(x));
}
QRN_2 powr(A a, B b) { return to<T>(power(to<in_float<T>>(a), to<in_float<T>>(b))); }
QRN_2 pow(A a, B b) {  // also supports whole powers of negative numbers
  typedef in_float<T> F;
  F x = to<F>(a), y = to<F>(b), r = power(abs(x), y);
  F half_ = y * 0.5f, n = floor(half_) == half_ ? r : floor(y) == y ? -r : (F)__builtin_nanf("");
  return to<T>(x < 0.f ? n : r);
}

// Subtracts multiples of π, in three parts. The sine and cosine of the rest are polynomials that never exceed 1, with
// errors of at most 2e-7.
template <class F>
struct angle {
  F turns, rest;
  QRN_INLINE explicit angle(F x) : turns(rint(x * 0.318309886f)) {
    rest = __builtin_elementwise_fma(turns, (F)-3.14159203f, x);
    rest = __builtin_elementwise_fma(turns, (F)-6.27832947e-7f, rest);
    rest = __builtin_elementwise_fma(turns, (F)-1.07806051e-14f, rest);
  }
  QRN_INLINE F turned(F v) const {  // each half turn changes the sign
    typedef like<F, uint> U;
    return __builtin_bit_cast(F, __builtin_bit_cast(U, v) ^ __builtin_bit_cast(U, turns + 0x1.8p23f) << 31);
  }
};
template <class F>
QRN_INLINE F sine_of_rest(F r) {
  F z = r * r, p = polynomial(z, -2.38859528e-8f, 2.75252205e-6f, -0.000198408656f, 0.00833333097f, -0.166666672f);
  return __builtin_elementwise_fma(r * z, p, r);
}
template <class F>
QRN_INLINE F sin_(F x) {
  angle<F> a(x);
  return a.turned(sine_of_rest(a.rest));
}
template <class F>
QRN_INLINE F cos_(F x) {
  angle<F> a(x);
  return a.turned(
      polynomial(a.rest * a.rest, -2.60734311e-7f, 2.47616863e-5f, -0.00138884003f, 0.0416666418f, -0.5f, 1.f));
}
template <class F>
QRN_INLINE F tan_(F x) {  // a small cosine is more precise as a sine
  F r = angle<F>(x).rest;
  return sine_of_rest(r) / sine_of_rest((1.57079637f - abs(r)) - 4.37113883e-8f);
}
template <class F>
QRN_INLINE F atan_(F x) {
  F a = abs(x);
  auto large = a > 1.f;
  F t = large ? 1.f / a : a, z = t * t;
  F p = polynomial(z, 0.00282363896f, -0.0159569028f, 0.0425049886f, -0.0748900115f, 0.106347926f, -0.142027363f,
                   0.199926957f, -0.333331018f);
  F r = __builtin_elementwise_fma(t * z, p, t);
  r = large ? 1.57079633f - r : r;
  return __builtin_elementwise_copysign(r, x);
}
template <class F>
QRN_INLINE F asin_(F x) {
  F a = abs(x);
  auto large = a > 0.5f;
  F z = large ? (1.f - a) * 0.5f : a * a, t = large ? sqrt(z) : a;
  F p = polynomial(z, 0.0421632007f, 0.0241813119f, 0.0454700254f, 0.0749530248f, 0.166667521f);
  F r = __builtin_elementwise_fma(t * z, p, t);
  r = large ? 1.57079633f - 2.f * r : r;
  return __builtin_elementwise_copysign(r, x);
}
template <class F>
QRN_INLINE F acos_(F x) {
  return 1.57079633f - asin_(x);
}
template <class F>
QRN_INLINE F sinh_(F x) {
  F e = exp2_(x * 1.44269504f);
  return 0.5f * (e - 1.f / e);
}
template <class F>
QRN_INLINE F cosh_(F x) {
  F e = exp2_(x * 1.44269504f);
  return 0.5f * (e + 1.f / e);
}
template <class F>
QRN_INLINE F tanh_(F x) {
  F e = exp2_(abs(x) * -2.88539008f);
  return __builtin_elementwise_copysign((1.f - e) / (1.f + e), x);
}
QRN_F(sin)
QRN_F(cos)
QRN_F(tan)
QRN_F(atan)
QRN_F(asin)
QRN_F(acos)
QRN_F(sinh) QRN_F(cosh) QRN_F(tanh) template <class T>
QRN_INLINE T sincos(T x, T& cosine) {
  cosine = cos(x);
  return sin(x);
}
QRN_2 atan2(A a, B b) {
  typedef in_float<T> F;
  F y = to<F>(a), x = to<F>(b), ax = abs(x), ay = abs(y);
  auto steep = ay > ax;
  F low = steep ? ax : ay, high = steep ? ay : ax;
  F r = atan_(high == 0.f ? (F)0.f : low == high ? (F)1.f : low / high);
  r = steep ? 1.57079633f - r : r;
  r = __builtin_elementwise_copysign((F)1.f, x) < 0.f ? 3.14159265f - r : r;
  r = x == x && y == y ? r : x + y;
  return to<T>(__builtin_elementwise_copysign(r, y));
}
#undef QRN_F
#undef QRN_1
#undef QRN_2
#undef QRN_3
namespace fast {
using namespace quarn;
}
namespace precise {
using namespace quarn;
}
}  // namespace quarn
#define M_PI_F 3.14159265f
#define M_PI_2_F 1.57079633f
#define M_PI_H 3.14159265h
#define FLT_MAX 3.40282347e+38f
#define FLT_MIN 1.17549435e-38f
#define FLT_EPSILON 1.1920929e-7f
#define HALF_MAX 65504.0h
#define INT_MAX 2147483647
#define INT_MIN (-2147483647 - 1)
#define UINT_MAX 4294967295u
#define INFINITY __builtin_inff()
#define NAN __builtin_nanf("")
