// The numbers of as many pixels as one of the processor's vectors holds, with the functions of the shading language.
// Included once for each processor level, in a namespace of its own.
#pragma once
#include <immintrin.h>

#include "QuarnLanguage/language.h"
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

// 0, 1, 2 …
QRN_INLINE Ints laneNumbers() {
  Ints v;
  for (int i = 0; i < kWidth; i++) v[i] = i;
  return v;
}

// Of the results of comparisons.
QRN_INLINE uint maskOf(Ints c) {
  return as_type<unsigned _BitInt(kWidth)>(__builtin_convertvector(c, vec<bool, kWidth>));
}
QRN_INLINE bool anyOf(bool c) { return c; }
QRN_INLINE bool anyOf(Ints c) { return maskOf(c); }
QRN_INLINE bool allOf(Ints c) { return !maskOf(~c); }

QRN_INLINE float lookUp(const float (&table)[256], uint index) { return table[index]; }
QRN_INLINE Floats lookUp(const float (&table)[256], Uints index) {
#ifdef __AVX512F__
  // Picking from 32 entries in registers eight times over takes a third of the time of 16 loads.
  Floats found[8];
  for (int i = 0; i < 8; i++)
    found[i] = _mm512_permutex2var_ps(loadFrom<Floats>(table + 32 * i), index, loadFrom<Floats>(table + 32 * i + 16));
  for (uint left = 4, bit = 32; left; left /= 2, bit *= 2)
    for (uint i = 0; i < left; i++) found[i] = (index & bit) != 0 ? found[2 * i + 1] : found[2 * i];
  return found[0];
#else
  return _mm256_i32gather_ps(table, index, 4);
#endif
}

// So many bytes of each of N pixels: word[0] has the first four of all pixels, and so on.
template <int Bytes, int N>
struct Words {
  static constexpr int kCount = (Bytes + 3) / 4;
  vec<uint, N> word[kCount];

  // From and to the pixels' bytes, one pixel after the other.
  static QRN_INLINE Words load(const void* from) {
    Words w;
    if constexpr (Bytes < 4) {
      w.word[0] = to<vec<uint, N>>(loadFrom<vec<Piece, N>>(from));
    } else if constexpr (N == 1 || kCount == 1) {
      w = loadFrom<Words>(from);
    } else {
      const auto all = loadFrom<vec<uint, N * kCount>>(from);
#pragma unroll
      for (int i = 0; i < N * kCount; i++) w.word[i % kCount][i / kCount] = all[i];
    }
    return w;
  }
  QRN_INLINE void store(void* place) const {
    if constexpr (Bytes < 4) {
      storeTo(place, to<vec<Piece, N>>(word[0]));
    } else if constexpr (N == 1 || kCount == 1) {
      storeTo(place, *this);
    } else {
      vec<uint, N * kCount> all;
#pragma unroll
      for (int i = 0; i < N * kCount; i++) all[i] = word[i % kCount][i / kCount];
      storeTo(place, all);
    }
  }
  // From anywhere.
  static QRN_INLINE Words gather(const uchar* base, vec<long, N> offsets) {
    if constexpr (N == 1) {
      return load(base + offsets);
    } else {
      vec<Piece, N * kPieces> all;
#pragma unroll
      for (int i = 0; i < N * kPieces; i++) all[i] = loadFrom<Piece>(base + offsets[i / kPieces] + i % kPieces * 8);
      return load(&all);
    }
  }

 private:
  typedef __type_pack_element<__builtin_ctz(Bytes < 8 ? Bytes : 8), uchar, ushort, uint, ulong> Piece;  // one load
  static constexpr int kPieces = Bytes / sizeof(Piece);
};

}  // namespace quarn
