// The shading language on top of C++20. The compiler reads this before every source, as a precompiled header.
#pragma once
#include "powers-for-srgb.h"
#include "threads.h"
#include "srgb.h"  // uses functions of the headers before it

inline void* operator new(unsigned long, void* p) noexcept { return p; }
namespace quarn {
template <class T>
struct argument {
  typedef T type;
};
template <class T>
struct argument<T&> {
  typedef T type;
};
template <int... I>
struct indices {};
template <class T, T... I>
struct indices_of {
  typedef indices<I...> type;
};
template <auto F, class R, class... A, int... I>
QRN_INLINE void invoke(R (*)(A...), void* r, void* const* a, indices<I...>) {
  if constexpr (__is_void(R))
    F(*(typename argument<A>::type*)a[I]...);
  else
    new (r) R(F(*(typename argument<A>::type*)a[I]...));
}
template <auto F, class R, class... A>
QRN_INLINE void invoke(R (*f)(A...), void* r, void* const* a) {
  invoke<F>(f, r, a, typename __make_integer_seq<indices_of, int, (int)sizeof...(A)>::type());
}
}  // namespace quarn
// Functions that can be called from outside get a thunk of one plain signature: the address of the result, and those of
// the arguments.
#define QRN_THUNK(symbol, ...)                                            \
  extern "C" __attribute__((used)) void symbol(void* r, void* const* a) { \
    ::quarn::invoke<&__VA_ARGS__>(&__VA_ARGS__, r, a);                    \
  }

#define __QUARN_VERSION__ 300
#define constant const
#define device
#define thread
#define threadgroup __attribute__((qrn_threadgroup))
#define kernel extern "C" __attribute__((qrn_kernel))

// float4(...) and its like make vectors.
#define char2(...) make_char2(__VA_ARGS__)
#define char3(...) make_char3(__VA_ARGS__)
#define char4(...) make_char4(__VA_ARGS__)
#define uchar2(...) make_uchar2(__VA_ARGS__)
#define uchar3(...) make_uchar3(__VA_ARGS__)
#define uchar4(...) make_uchar4(__VA_ARGS__)
#define short2(...) make_short2(__VA_ARGS__)
#define short3(...) make_short3(__VA_ARGS__)
#define short4(...) make_short4(__VA_ARGS__)
#define ushort2(...) make_ushort2(__VA_ARGS__)
#define ushort3(...) make_ushort3(__VA_ARGS__)
#define ushort4(...) make_ushort4(__VA_ARGS__)
#define int2(...) make_int2(__VA_ARGS__)
#define int3(...) make_int3(__VA_ARGS__)
#define int4(...) make_int4(__VA_ARGS__)
#define uint2(...) make_uint2(__VA_ARGS__)
#define uint3(...) make_uint3(__VA_ARGS__)
#define uint4(...) make_uint4(__VA_ARGS__)
#define long2(...) make_long2(__VA_ARGS__)
#define ulong2(...) make_ulong2(__VA_ARGS__)
#define half2(...) make_half2(__VA_ARGS__)
#define half3(...) make_half3(__VA_ARGS__)
#define half4(...) make_half4(__VA_ARGS__)
#define float2(...) make_float2(__VA_ARGS__)
#define float3(...) make_float3(__VA_ARGS__)
#define float4(...) make_float4(__VA_ARGS__)
#define static_cast ::quarn::cast
