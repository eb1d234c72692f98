// How each pixel format is stored. Included once for each processor level, in a namespace of its own.
#include "QuarnLanguage/language.h"
#undef static_cast
#undef constant
#undef device
#undef thread
#undef kernel

namespace quarn {
// x^2.4, for the table of the sRGB curve.
constexpr double power24(double x) {
  if (x <= 0) return 0;
  double square = x * x, root = 1;  // the fifth root of the square
  for (int i = 0; i < 60; i++) root = (4 * root + square / (root * root * root * root)) / 5;
  return square * root * root / root;
}
struct SRGBTable {
  float v[256];
  constexpr SRGBTable() : v() {
    for (int i = 0; i < 256; i++) {
      double s = i / 255.0;
      v[i] = (float)(s <= 0.04045 ? s / 12.92 : power24((s + 0.055) / 1.055));
    }
  }
};
inline constexpr SRGBTable kLinear;
QRN_INLINE float4 encodeSRGB(float4 c) {
  float3 s = saturate(c.rgb), e = powr(s, 1 / 2.4f) * 1.055f - 0.055f;
  return make_float4(s <= 0.0031308f ? s * 12.92f : e, c.a);
}

enum Kind { Unorm, SRGB, Float, Uint, Ten, Packed10, Wide10, YCC };
// `order` is the place in memory of r, g, b and a, counted from the lowest.
template <class E, int N, Kind K, int Order = 0x3210>
struct Layout {
  typedef E element;
  enum { components = N, kind = K, order = Order, bytes = sizeof(E) * N };
};
template <int F>
struct Format;
#define QRN_FORMAT_LAYOUTS(X)                                                                                        \
  X(1, uchar, 1, Unorm, 0x0444)                                                                                      \
  X(10, uchar, 1, Unorm, 0x3210)                                                                                     \
  X(11, uchar, 1, SRGB, 0x3210)                                                                                      \
  X(13, uchar, 1, Uint, 0x3210)                                                                                      \
  X(20, ushort, 1, Unorm, 0x3210)                                                                                    \
  X(23, ushort, 1, Uint, 0x3210) X(25, half, 1, Float, 0x3210) X(30, uchar, 2, Unorm, 0x3210)                        \
      X(31, uchar, 2, SRGB, 0x3210) X(53, uint, 1, Uint, 0x3210) X(54, int, 1, Uint, 0x3210)                         \
          X(55, float, 1, Float, 0x3210) X(60, ushort, 2, Unorm, 0x3210) X(65, half, 2, Float, 0x3210)               \
              X(70, uchar, 4, Unorm, 0x3210) X(71, uchar, 4, SRGB, 0x3210) X(73, uchar, 4, Uint, 0x3210)             \
                  X(80, uchar, 4, Unorm, 0x3012) X(81, uchar, 4, SRGB, 0x3012) X(90, uint, 1, Packed10, 0x3210)      \
                      X(94, uint, 1, Packed10, 0x3012) X(103, uint, 2, Uint, 0x3210) X(105, float, 2, Float, 0x3210) \
                          X(110, ushort, 4, Unorm, 0x3210) X(115, half, 4, Float, 0x3210)                            \
                              X(123, uint, 4, Uint, 0x3210) X(125, float, 4, Float, 0x3210) X(240, uchar, 2, YCC, 0) \
                                  X(241, uchar, 2, YCC, 1) X(552, ushort, 4, Wide10, 0x3012)                         \
                                      X(576, ushort, 1, Ten, 0x3210) X(578, ushort, 2, Ten, 0x3210)                  \
                                          X(588, uint, 1, Packed10, 0x3012) X(589, uint, 1, Packed10, 0x3012)
#define QRN_LAYOUT(number, E, N, kind, order) \
  template <>                                 \
  struct Format<number> : Layout<E, N, kind, order> {};
QRN_FORMAT_LAYOUTS(QRN_LAYOUT)
#undef QRN_LAYOUT

// Calls f with the format's own type. Formats that the device does not have are never bound.
template <class Function>
QRN_INLINE void withFormat(uint format, Function f) {
  switch (format) {
#define QRN_CASE(number, ...) \
  case number: return f(Format<number>());
    QRN_FORMAT_LAYOUTS(QRN_CASE)
#undef QRN_CASE
  }
}

// One texel. Missing colours are 0, a missing alpha is 1.
template <class L>
QRN_INLINE float4 load(const uchar* row, long x) {
  typedef typename L::element E;
  if constexpr (L::kind == YCC) {
    const uchar* pair = row + (x & ~1l) * 2;
    int luma = L::order, chroma = 1 - L::order;
    return float4{(float)pair[chroma + 2], (float)pair[luma + (x & 1) * 2], (float)pair[chroma], 255.f} * (1 / 255.f);
  } else if constexpr (L::kind == Packed10) {
    uint v;
    __builtin_memcpy(&v, row + x * 4, 4);
    float4 c = float4{(float)(v & 1023), (float)(v >> 10 & 1023), (float)(v >> 20 & 1023), (float)(v >> 30)} *
               float4{1 / 1023.f, 1 / 1023.f, 1 / 1023.f, 1 / 3.f};
    return L::order == 0x3012 ? c.zyxw : c;
  } else {
    constexpr int N = L::components;
    vec<E, N> raw;
    __builtin_memcpy(&raw, row + x * (long)L::bytes, L::bytes);
    like<decltype(raw), float> v;
    if constexpr (L::kind == Unorm)
      v = to<decltype(v)>(raw) * (1.f / (E) ~(E)0);
    else if constexpr (L::kind == Ten)
      v = to<decltype(v)>((decltype(raw))(raw >> 6)) * (1 / 1023.f);
    else if constexpr (L::kind == Wide10)
      v = (to<decltype(v)>((decltype(raw))(raw >> 6)) - 384.f) * (1 / 510.f);
    else if constexpr (L::kind == SRGB) {
      if constexpr (N == 1)
        v = kLinear.v[raw];
      else
        for (int i = 0; i < N; i++) v[i] = i < 3 ? kLinear.v[raw[i]] : (float)raw[i] * (1 / 255.f);
    } else
      v = to<decltype(v)>(raw);
    if constexpr (L::order == 0x0444)
      return float4{0, 0, 0, v};
    else if constexpr (N == 1)
      return float4{v, 0, 0, 1};
    else if constexpr (N == 2)
      return float4{v.x, v.y, 0, 1};
    else
      return L::order == 0x3012 ? v.zyxw : v;
  }
}
// Texels with four plain components are mixed as they are stored, and brought to their range afterwards.
template <class L>
inline constexpr bool plain = L::components == 4 && (L::kind == Unorm || L::kind == Float);
template <class L>
inline constexpr float unit = L::kind != Unorm ? 1
                              : L::bytes == 4  ? 1 / 255.f
                                               : 1 / 65535.f;
template <class L>
QRN_INLINE float4 loadStored(const uchar* row, long x) {
  if constexpr (!plain<L>)
    return load<L>(row, x);
  else {
    vec<typename L::element, 4> raw;
    __builtin_memcpy(&raw, row + x * (long)L::bytes, L::bytes);
    return to<float4>(raw);
  }
}
template <class L>
QRN_INLINE float4 inRange(float4 c) {
  if constexpr (!plain<L>)
    return c;
  else
    return (L::order == 0x3012 ? c.zyxw : c) * unit<L>;
}
// Two neighbours, side by side.
template <class L>
QRN_INLINE vec<float, 8> loadPair(const uchar* row, long x) {
  vec<typename L::element, 8> raw;
  __builtin_memcpy(&raw, row + x * (long)L::bytes, sizeof raw);
  if constexpr (L::kind == Unorm)
    return __builtin_convertvector(__builtin_convertvector(raw, vec<int, 8>), vec<float, 8>);
  else
    return __builtin_convertvector(raw, vec<float, 8>);
}

template <class L>
QRN_INLINE void store(uchar* row, long x, float4 c) {
  typedef typename L::element E;
  if constexpr (L::kind == Packed10) {
    float4 s = saturate(L::order == 0x3012 ? c.zyxw : c) * float4{1023, 1023, 1023, 3} + 0.5f;
    uint4 v = to<uint4>(to<int4>(s));
    uint word = v.x | v.y << 10 | v.z << 20 | v.w << 30;
    __builtin_memcpy(row + x * 4, &word, 4);
  } else if constexpr (L::kind != YCC) {
    if constexpr (L::kind == SRGB) c = encodeSRGB(c);
    if constexpr (L::order == 0x3012) c = c.zyxw;
    if constexpr (L::order == 0x0444) c = c.wwww;
    vec<E, 4> v;
    if constexpr (L::kind == Unorm || L::kind == SRGB)
      v = to<vec<E, 4>>(to<int4>(saturate(c) * (float)(E) ~(E)0 + 0.5f));
    else if constexpr (L::kind == Ten)
      v = to<vec<E, 4>>(to<int4>(saturate(c) * 1023.f + 0.5f) << 6);
    else if constexpr (L::kind == Wide10)
      v = to<vec<E, 4>>(to<int4>(clamp(c * 510.f + 384.5f, 0.f, 1023.f)) << 6);
    else if constexpr (L::kind == Uint)
      v = to<vec<E, 4>>(clamp(c, 0.f, sizeof(E) == 4 ? 2147483520.f : (float)(E) ~(E)0));
    else
      v = to<vec<E, 4>>(c);
    __builtin_memcpy(row + x * (long)L::bytes, &v, L::bytes);
  }
}
}  // namespace quarn
