// SIMD vectors with one lane for each pixel, as wide as the CPU's registers, with the functions of the shading
// language. Included once for each processor level, in a namespace of its own.
#pragma once
#include <immintrin.h>

#include "Quarn/Language/language.h"
#undef static_cast
#undef constant
#undef device
#undef thread
#undef kernel

namespace quarn {

#ifdef __AVX512F__
constexpr int kWidth = 16;
#else
constexpr int kWidth = 8;
#endif
template <class E>
struct shape<E __attribute__((ext_vector_type(kWidth)))> {
  enum { n = kWidth };
  typedef E e;
};
typedef vec<float, kWidth> Floats;
typedef vec<int, kWidth> Ints;
typedef vec<uint, kWidth> Uints;
template <int Bytes>
using Unsigned = __type_pack_element<__builtin_ctz(Bytes), uchar, ushort, uint, ulong>;

#define QRN_LAMBDA __attribute__((always_inline))

template <class T>
QRN_INLINE T loadFrom(const void* from) {
  T v;
  __builtin_memcpy(&v, from, sizeof v);
  return v;
}
template <class T>
QRN_INLINE void storeTo(void* to, T v) {
  __builtin_memcpy(to, &v, sizeof v);
}

// Truncates to integers. NaN and numbers that don't fit become the least integer.
QRN_INLINE int wholeOf(float v) { return _mm_cvtt_ss2si(_mm_set1_ps(v)); }
QRN_INLINE Ints wholeOf(Floats v) {
#ifdef __AVX512F__
  return _mm512_cvttps_epi32(v);
#else
  return _mm256_cvttps_epi32(v);
#endif
}

// Returns a vector of 0, 1, 2 …
QRN_INLINE Ints laneNumbers() {
  Ints v;
  for (int i = 0; i < kWidth; i++) v[i] = i;
  return v;
}

// Combine the results of comparisons: one bit for each lane, or whether any or all are true.
QRN_INLINE uint maskOf(Ints c) {
  return as_type<unsigned _BitInt(kWidth)>(__builtin_convertvector(c, vec<bool, kWidth>));
}
QRN_INLINE bool anyOf(bool c) { return c; }
QRN_INLINE bool anyOf(Ints c) { return maskOf(c); }
QRN_INLINE bool allOf(Ints c) { return !maskOf(~c); }

// For each lane, the element of two vectors that its index names.
QRN_INLINE Uints pick(Uints first, Uints second, Ints index) {
#ifdef __AVX512F__
  return _mm512_permutex2var_epi32(first, index, second);
#else
  const Uints a = _mm256_permutevar8x32_epi32(first, index), b = _mm256_permutevar8x32_epi32(second, index);
  return index < kWidth ? a : b;
#endif
}

// Calls f<0, 1 … N - 1>().
template <int N, class F>
QRN_INLINE auto eachNumber(F f) {
  return [&]<int... I>(indices<I...>) {
    return f.template operator()<I...>();
  }(typename __make_integer_seq<indices_of, int, N>::type());
}
// N elements of a vector, from `First` on, `Step` apart.
template <int Step, int First, int N, class V>
QRN_INLINE auto every(V v) {
  return eachNumber<N>([&]<int... I>() { return __builtin_shufflevector(v, v, First + I * Step...); });
}
// Interleaves two vectors of N elements.
template <int N, class V>
QRN_INLINE auto inTurns(V a, V b) {
  return eachNumber<2 * N>([&]<int... I>() { return __builtin_shufflevector(a, b, I / 2 + I % 2 * N...); });
}

// Concatenates the vectors f(First), f(First + 1) and so on.
template <int N, int First = 0, class F>
QRN_INLINE auto joined(F f) {
  if constexpr (N == 1) {
    return f(First);
  } else {
    const auto a = joined<N / 2, First>(f), b = joined<N / 2, First + N / 2>(f);
    return eachNumber<2 * sizeof a / sizeof a[0]>([&]<int... I>() { return __builtin_shufflevector(a, b, I...); });
  }
}

// Interleaves two vectors within each 128 bits: two elements of each vector, from `First` on, `Turn` at a time.
template <int Turn, int First>
QRN_INLINE Uints zipped(Uints a, Uints b) {
  return eachNumber<kWidth>([&]<int... I>() {
    return __builtin_shufflevector(a, b,
                                   I / 4 * 4 + First + (Turn == 1 ? I % 4 / 2 : I % 2) + I / Turn % 2 * kWidth...);
  });
}

// An offset for each lane, kept in memory. From a vector the compiler would extract them one by one, or use gather
// instructions, which are slower.
template <class Offset, int N>
struct Places {
  Offset all[N];
  QRN_INLINE explicit Places(vec<Offset, N> offsets) { storeTo(all, offsets); }
  QRN_INLINE Offset operator[](int lane) const { return N == 1 ? all[0] : ((const volatile Offset*)all)[lane]; }
};

// `Count` words of each of N pixels: word[0] has the first word of all pixels, and so on.
template <class Word, int Count, int N>
struct Words {
  vec<Word, N> word[Count];

  // Convert from and to pixels that lie one after the other in memory.
  static QRN_INLINE Words load(const void* from) {
    if constexpr (N == 1 || Count == 1) {
      return loadFrom<Words>(from);
    } else {
      const auto all = loadFrom<vec<Word, N * Count>>(from);
      Words w;
      eachNumber<Count>([&]<int... K>() { ((w.word[K] = every<Count, K, N>(all)), ...); });
      return w;
    }
  }
  QRN_INLINE void store(void* place) const {
    if constexpr (N == 1 || Count == 1) {
      storeTo(place, *this);
    } else if constexpr (Count == 2) {
      storeTo(place, inTurns<N>(word[0], word[1]));
    } else {
      storeTo(place, inTurns<2 * N>(inTurns<N>(word[0], word[2]), inTurns<N>(word[1], word[3])));
    }
  }
  // Loads pixels at independent offsets. Single loads are faster than the gather instruction.
  template <class Offset>
  static QRN_INLINE Words gather(const uchar* base, const Places<Offset, N>& places) {
    constexpr int kBytes = Count * sizeof(Word);
    Words w;
    if constexpr (N == 1) {
      w = load(base + places[0]);
    } else if constexpr (kBytes < 16) {
      vec<Unsigned<kBytes>, N> all;
#pragma unroll
      for (int i = 0; i < N; i++) all[i] = loadFrom<Unsigned<kBytes>>(base + places[i]);
      w = load(&all);
    } else {  // four words at a time, loaded so that they only need a shuffle within 16 bytes
      for (int first = 0; first < Count; first += 4) {
        const auto every4th = [&](int lane) QRN_LAMBDA {
          return joined<N / 4>([&](int i)
                                   QRN_LAMBDA { return loadFrom<uint4>(base + places[4 * i + lane] + 4 * first); });
        };
        const Uints a = every4th(0), b = every4th(1), c = every4th(2), d = every4th(3);
        const Uints ab[] = {zipped<1, 0>(a, b), zipped<1, 2>(a, b)}, cd[] = {zipped<1, 0>(c, d), zipped<1, 2>(c, d)};
        for (int k = 0; k < 2; k++) {
          w.word[first + 2 * k] = zipped<2, 0>(ab[k], cd[k]);
          w.word[first + 2 * k + 1] = zipped<2, 2>(ab[k], cd[k]);
        }
      }
    }
    return w;
  }
};

// For each lane, the pixel of two vectors that its index names.
template <int Count>
QRN_INLINE auto picked(Words<uint, Count, kWidth> first, const Words<uint, Count, kWidth>& second, Ints index) {
  for (int k = 0; k < Count; k++) first.word[k] = pick(first.word[k], second.word[k], index);
  return first;
}

}  // namespace quarn
