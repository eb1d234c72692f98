// The kernel language's built-in functions for the CPU. They are inline and have no branches, so that loops over
// them vectorise. They don't use the C library, whose functions don't vectorise and differ between machines: a
// pixel gets the same bits alone and in a row. Results are accurate to a few units in the last place, over the
// ranges that images use.
#pragma once
#include <bit>
#include <cstdint>
#include <limits>

#include "software/kernel-vector.h"

namespace vlk {

namespace scalar {

// The functions in the scalar namespace work on one number, and the macros after it spread them
// over vectors component by component. Choices are conditional expressions whose unchosen side may
// be computed too and hold infinity or NaN. A few functions carry others: rounded() is under
// floor() and the angle reduction of sin() and cos(), log2() and exp2() are under pow(), exp() and
// log(), and atan() of one argument is under the other inverse functions. A change to one of these
// reaches what is built on it.
inline constexpr float kInfinity = std::numeric_limits<float>::infinity();
inline constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
inline constexpr float kHalfPi = 1.57079633f, kPi = 3.14159265f;

VL_INLINE float magnitude(float x) { return std::bit_cast<float>(std::bit_cast<uint32_t>(x) & 0x7fffffff); }
// x must not be negative. The sign bit is added but not cleared, so withSignOf(-1, 1) stays -1.
VL_INLINE float withSignOf(float x, float sign) {
  return std::bit_cast<float>(std::bit_cast<uint32_t>(x) | (std::bit_cast<uint32_t>(sign) & 0x80000000));
}
// Rounds to the nearest integer: adding 2^23 drops the fraction.
VL_INLINE float rounded(float x) {
  // From 2^23 on a float has no fraction bits, so such values return unchanged, as do infinity and
  // NaN. Ties go to the even integer: 2.5 gives 2 and 3.5 gives 4. Compiler options that
  // reassociate sums would cancel the addition and break this.
  const float big = 8388608.0f, m = magnitude(x);
  return m < big ? withSignOf((m + big) - big, x) : x;
}
VL_INLINE float floor(float x) {
  // The nearest integer may lie above x and is then one too high: 2.7 rounds to 3 and becomes 2,
  // -2.3 rounds to -2 and becomes -3.
  const float r = rounded(x);
  return r > x ? r - 1.0f : r;
}
VL_INLINE float ceil(float x) { return -floor(-x); }
VL_INLINE float fract(float x) {
  // For a tiny negative x such as -1e-10 the difference rounds up to 1. The cap is the largest
  // float below 1, so the result stays under 1. NaN fails the comparison and gives the cap as
  // well.
  const float f = x - floor(x);
  return f < 0.99999994f ? f : 0.99999994f;
}
VL_INLINE float sqrt(float x) { return __builtin_sqrtf(x); }
// NaN fails both comparisons and gives 0.
VL_INLINE float sign(float x) { return x > 0.0f ? 1.0f : x < 0.0f ? -1.0f : 0.0f; }
// min() and max() ignore an operand that is NaN.
VL_INLINE float min(float a, float b) { return b == b ? (a < b ? a : b) : a; }
// If b is NaN the first test picks a. If a is NaN the comparison fails and picks b.
VL_INLINE float max(float a, float b) { return b == b ? (a > b ? a : b) : a; }

VL_INLINE float log2(float x) {
  const uint32_t bits = std::bit_cast<uint32_t>(x);
  // The shift must be of a signed number, so that x below 1 gets a negative exponent. For x = 6
  // the exponent is 3 and the mantissa 0.75, hence t = -0.25 and the result is 3 + log2(0.75),
  // about 2.585.
  const int32_t exponent = static_cast<int32_t>(bits - 0x3f3504f3) >> 23;  // leaves a mantissa around 1
  const float t = std::bit_cast<float>(bits - (static_cast<uint32_t>(exponent) << 23)) - 1.0f, t2 = t * t;
  const float high = (0.287916237f + t * -0.238944947f) + t2 * ((0.215715841f + t * -0.207268972f) + t2 * 0.125835424f);
  const float low = (1.442695f + t * -0.721347447f) + t2 * (0.480910643f + t * -0.360703677f);
  // The polynomial is a multiple of t, so powers of two, where t is 0, give exact integers.
  const float r = static_cast<float>(exponent) + t * (low + (t2 * t2) * high);
  // The bit arithmetic means nothing for zero, negative, infinite or NaN input, so r is replaced
  // here: zero gives minus infinity, negative numbers and NaN give NaN.
  return x > 0.0f ? (x < kInfinity ? r : x) : x == 0.0f ? -kInfinity : kNaN;
}
VL_INLINE float exp2(float x) {
  // Keeps the exponent arithmetic below within the range of a float. NaN becomes -126 here and is
  // restored in the last line.
  const float limited = x > -126.0f ? (x < 128.0f ? x : 128.0f) : -126.0f;
  // The sum has no room for a fraction, so its low bits hold x rounded to an integer. For x = 3.25
  // that leaves f = 0.25 and whole = 3.
  const float shifted = limited + 12582912.0f;
  const float f = limited - (shifted - 12582912.0f);
  const uint32_t whole = std::bit_cast<uint32_t>(shifted) - 0x4b400000;
  const float p =
      1.0f +
      f * (0.693147206f + f * (0.240226513f + f * (0.0555032774f +
                                                   f * (0.00961800542f + f * (0.00134002832f + f * 0.000154758956f)))));
  // Adding to the exponent bits multiplies by a power of two: for x = 3.25, p is about 1.189 and
  // becomes 9.51. A negative `whole` has wrapped around as unsigned, and the addition wraps it
  // back.
  const float r = std::bit_cast<float>(std::bit_cast<uint32_t>(p) + (whole << 23));
  // Results below the smallest normal number become 0 instead of denormal.
  return x < 128.0f ? (x < -126.0f ? 0.0f : r) : x == x ? kInfinity : x;
}
// Also defined for negative x and integer y.
VL_INLINE float pow(float x, float y) {
  // The power is computed for |x| and the sign chosen from y. If half of y is whole, y is even.
  // For pow(-2, 3) half is 1.5 but y is whole, so 8 becomes -8; a fractional y gives NaN.
  const float r = exp2(y * log2(magnitude(x))), half = y * 0.5f;
  const float n = floor(half) == half ? r : floor(y) == y ? -r : kNaN;
  // y == 0 is tested first because pow(0, 0) would otherwise multiply 0 by minus infinity and give
  // NaN.
  return y == 0.0f ? 1.0f : x < 0.0f ? n : r;
}
// Overflows to infinity where exp2() does, when x is a little above 88.7.
VL_INLINE float exp(float x) { return exp2(x * 1.44269504f); }
VL_INLINE float log(float x) { return log2(x) * 0.693147181f; }

// The sine of n half-turns plus r, where `odd` is that of n and r is within a quarter turn.
VL_INLINE float sineOfRest(float r, bool odd) {
  const float z = r * r;
  // The leading r stands apart from the small correction, so tiny angles keep their precision.
  const float s = r + r * z * (-0.166666602f + z * (0.00833308084f + z * (-0.000198105173f + z * 2.6075028e-06f)));
  return odd ? -s : s;
}
// x minus n half-turns. Pi is split into three parts, the first two with few bits, so that their products are exact.
VL_INLINE float withoutHalfTurns(float x, float n) {
  // The order matters: the largest part cancels most of x first, and the smaller parts then
  // correct the remainder. Multiplying n by a single pi would round away those low bits. Accuracy
  // falls as n grows and the products no longer fit.
  return ((x - n * 3.140625f) - n * 0.000967502594f) - n * 1.509958e-07f;
}
// Staying in floats avoids an integer conversion that could overflow. Negative numbers work too:
// -3 - 2 * floor(-1.5) is 1.
VL_INLINE bool isOdd(float whole) { return whole - 2.0f * floor(whole * 0.5f) != 0.0f; }
VL_INLINE float sin(float x) {
  // Counts the nearest half-turns. For x = 4 this is 1, the rest is about 0.858, and the odd count
  // flips the sign to give -0.757.
  const float n = rounded(x * 0.318309886f);
  return sineOfRest(withoutHalfTurns(x, n), isOdd(n));
}
VL_INLINE float cos(float x) {
  // The cosine is a sine shifted by half a half-turn, hence n + 0.5 below. For x = 0 the rest is
  // -pi/2, whose sine -1 is negated to 1.
  const float n = rounded(x * 0.318309886f - 0.5f);
  return -sineOfRest(withoutHalfTurns(x, n + 0.5f), isOdd(n));
}
VL_INLINE float tan(float x) { return sin(x) / cos(x); }

VL_INLINE float atan(float x) {
  const float m = magnitude(x);
  const bool steep = m > 1.0f;
  // The series is meant for 0 to 1, so steeper slopes use atan(m) = pi/2 - atan(1/m). Infinity
  // becomes t = 0 and gives pi/2.
  const float t = steep ? 1.0f / m : m, z = t * t;
  const float series =
      -0.33333167f +
      z * (0.19994137f +
           z * (-0.142142071f +
                z * (0.106789323f +
                     z * (-0.0758056102f + z * (0.043553356f + z * (-0.0165810581f + z * 0.00297455873f))))));
  const float r = t + t * z * series;
  return withSignOf(steep ? kHalfPi - r : r, x);
}
// Covers the full circle. The signs of zeros count, and infinite arguments are treated as equally long.
VL_INLINE float atan(float y, float x) {
  const float across = magnitude(x), up = magnitude(y);
  const bool steep = up > across;
  const float low = steep ? across : up, high = steep ? up : across;
  // The first two cases avoid 0/0 and infinity/infinity. For atan(1, -1) the ratio is 1 and a is
  // pi/4; the negative x then makes it 3/4 pi.
  const float a = atan(high == 0.0f ? 0.0f : low == high ? 1.0f : low / high), rising = steep ? kHalfPi - a : a;
  const float r = withSignOf(withSignOf(1.0f, x) < 0.0f ? kPi - rising : rising, y);
  // With y NaN and x zero, the ratio above was set to 0 and the NaN was lost. The sum brings it
  // back.
  return x == x && y == y ? r : x + y;
}
// The product form keeps more precision near 1 and -1 than 1 - x * x. At x = 1 the division gives
// infinity and so pi/2; beyond that the root is NaN.
VL_INLINE float asin(float x) { return atan(x / sqrt((1.0f - x) * (1.0f + x))); }
// Uses the tangent of half the angle. The form with two arguments also covers x = -1, where the
// second root is 0.
VL_INLINE float acos(float x) { return 2.0f * atan(sqrt(1.0f - x), sqrt(1.0f + x)); }

// A NaN x becomes `low`, and if the limits are reversed the result is `high`.
VL_INLINE float clamp(float x, float low, float high) { return min(max(x, low), high); }
// Two products make k = 1 return exactly b for finite a, which a + (b - a) * k may miss through
// rounding.
VL_INLINE float mix(float a, float b, float k) { return a * (1.0f - k) + b * k; }
VL_INLINE float smoothstep(float a, float b, float x) {
  // With a == b this divides by zero, but clamp() turns minus infinity and NaN into 0 and infinity
  // into 1, so the result is a step.
  const float t = clamp((x - a) / (b - a), 0.0f, 1.0f);
  return t * t * (3.0f - 2.0f * t);
}

}  // namespace scalar

// Functions of vectors, which apply the scalar function to each component. Scalars may be mixed with vectors where the
// language allows it.
#define VLK_EACH_1(name, expression)                                        \
  VL_INLINE float name(float a) { return expression; }                      \
  VL_INLINE vec2 name(vec2 a) { return {name(a.x), name(a.y)}; }            \
  VL_INLINE vec3 name(vec3 a) { return {name(a.x), name(a.y), name(a.z)}; } \
  VL_INLINE vec4 name(vec4 a) { return {name(a.x), name(a.y), name(a.z), name(a.w)}; }
// The scalar:: prefix in the expressions is needed: without it sin(a) would call the overload
// being defined and never return.
VLK_EACH_1(radians, a * 0.0174532925f)
VLK_EACH_1(degrees, a * 57.2957795f)
VLK_EACH_1(sin, scalar::sin(a))
VLK_EACH_1(cos, scalar::cos(a))
VLK_EACH_1(tan, scalar::tan(a))
VLK_EACH_1(asin, scalar::asin(a))
VLK_EACH_1(acos, scalar::acos(a))
VLK_EACH_1(atan, scalar::atan(a))
VLK_EACH_1(exp, scalar::exp(a))
VLK_EACH_1(log, scalar::log(a))
VLK_EACH_1(exp2, scalar::exp2(a))
VLK_EACH_1(log2, scalar::log2(a))
VLK_EACH_1(sqrt, scalar::sqrt(a))
VLK_EACH_1(inversesqrt, 1.0f / scalar::sqrt(a))
VLK_EACH_1(abs, scalar::magnitude(a))
VLK_EACH_1(sign, scalar::sign(a))
VLK_EACH_1(floor, scalar::floor(a))
VLK_EACH_1(ceil, scalar::ceil(a))
VLK_EACH_1(fract, scalar::fract(a))
#undef VLK_EACH_1

#define VLK_EACH_2(name, expression)                                                               \
  VL_INLINE float name(float a, float b) { return expression; }                                    \
  VL_INLINE vec2 name(vec2 a, vec2 b) { return {name(a.x, b.x), name(a.y, b.y)}; }                 \
  VL_INLINE vec3 name(vec3 a, vec3 b) { return {name(a.x, b.x), name(a.y, b.y), name(a.z, b.z)}; } \
  VL_INLINE vec4 name(vec4 a, vec4 b) { return {name(a.x, b.x), name(a.y, b.y), name(a.z, b.z), name(a.w, b.w)}; }
VLK_EACH_2(atan, scalar::atan(a, b))
VLK_EACH_2(pow, scalar::pow(a, b))
VLK_EACH_2(mod, a - b * scalar::floor(a / b))
VLK_EACH_2(min, scalar::min(a, b))
VLK_EACH_2(max, scalar::max(a, b))
VLK_EACH_2(step, b < a ? 0.0f : 1.0f)
VLK_EACH_2(lessThan, a < b ? 1.0f : 0.0f)
#undef VLK_EACH_2

#define VLK_EACH_3(name)                                                                             \
  VL_INLINE float name(float a, float b, float c) { return scalar::name(a, b, c); }                  \
  VL_INLINE vec2 name(vec2 a, vec2 b, vec2 c) { return {name(a.x, b.x, c.x), name(a.y, b.y, c.y)}; } \
  VL_INLINE vec3 name(vec3 a, vec3 b, vec3 c) {                                                      \
    return {name(a.x, b.x, c.x), name(a.y, b.y, c.y), name(a.z, b.z, c.z)};                          \
  }                                                                                                  \
  VL_INLINE vec4 name(vec4 a, vec4 b, vec4 c) {                                                      \
    return {name(a.x, b.x, c.x), name(a.y, b.y, c.y), name(a.z, b.z, c.z), name(a.w, b.w, c.w)};     \
  }
VLK_EACH_3(clamp)
VLK_EACH_3(mix)
VLK_EACH_3(smoothstep)
#undef VLK_EACH_3

#define VLK_WITH_SCALARS(vec)                                                                     \
  VL_INLINE vec mod(vec a, float b) { return mod(a, make_##vec(b)); }                             \
  VL_INLINE vec min(vec a, float b) { return min(a, make_##vec(b)); }                             \
  VL_INLINE vec max(vec a, float b) { return max(a, make_##vec(b)); }                             \
  VL_INLINE vec step(float a, vec b) { return step(make_##vec(a), b); }                           \
  VL_INLINE vec clamp(vec a, float b, float c) { return clamp(a, make_##vec(b), make_##vec(c)); } \
  VL_INLINE vec mix(vec a, vec b, float c) { return mix(a, b, make_##vec(c)); }                   \
  VL_INLINE vec smoothstep(float a, float b, vec c) { return smoothstep(make_##vec(a), make_##vec(b), c); }
VLK_WITH_SCALARS(vec2)
VLK_WITH_SCALARS(vec3)
VLK_WITH_SCALARS(vec4)
#undef VLK_WITH_SCALARS

VL_INLINE float dot(float a, float b) { return a * b; }
using ::dot;
template <class V>
VL_INLINE float length(V a) {
  // Also works for a plain float through the dot() above. The squares overflow to infinity for
  // components beyond about 1.8e19.
  return scalar::sqrt(dot(a, a));
}
template <class V>
VL_INLINE float distance(V a, V b) {
  return length(a - b);
}
template <class V>
VL_INLINE V normalize(V a) {
  const float l = length(a);
  return a / (l == 0.0f ? 1.0f : l);  // a zero vector stays zero
}
VL_INLINE vec3 cross(vec3 a, vec3 b) { return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x}; }
template <class V>
VL_INLINE V reflect(V i, V n) {
  // n must have length 1. For i = (1, -1) and n = (0, 1) the dot product is -1 and the result (1,
  // 1).
  return i - 2.0f * dot(n, i) * n;
}
template <class V>
VL_INLINE V refract(V i, V n, float eta) {
  const float d = dot(n, i), k = 1.0f - eta * eta * (1.0f - d * d);
  // A negative k means total reflection, for which the result is zero. The root is then NaN, but
  // select() drops it. i and n must have length 1.
  return select(k < 0.0f, i * 0.0f, eta * i - (eta * d + scalar::sqrt(k)) * n);
}

}  // namespace vlk
