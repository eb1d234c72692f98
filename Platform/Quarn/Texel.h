// How each pixel format is stored. The same code serves one pixel and a vector of them, so that both give the same
// bits.
#pragma once
#include "Quarn/Vectors.h"

namespace quarn {

template <class F>
struct Color {
  F c[4];  // red, green, blue, alpha
  QRN_INLINE F& operator[](int i) { return c[i]; }
  QRN_INLINE const F& operator[](int i) const { return c[i]; }
};

enum Kind { Unorm, SRGB, Float, Uint, Ten, Twelve, Packed10, Wide10, YCC, ThreeInWord, SRGBUnderAlpha };
enum Order { RGBA, BGRA, Alpha, LumaFirst, ChromaFirst };

template <class E, int N, Kind K, Order O>
struct Layout {
  typedef E element;
  static constexpr int components = N, bytes = sizeof(E) * N, bits = 8 * sizeof(E);
  static constexpr Kind kind = K;
  static constexpr Order order = O;
  static constexpr bool shared = K == YCC || K == ThreeInWord;  // texels share their bytes, and are only read
  // `Texels` neighbouring texels for each lane. Components of one byte are loaded as words and unpacked in registers;
  // larger ones are separated while loading.
  template <int Texels, int Lanes, int Size = sizeof(E) == 1 ? (Texels * N < 4 ? Texels * N : 4) : sizeof(E)>
  using Stored = Words<Unsigned<Size>, Texels * bytes / Size, Lanes>;
  // The type that is fastest to gather: like Stored, but in words of up to four bytes.
  template <int Texels, int Lanes>
  using Gathered = Stored<Texels, Lanes, (Texels * bytes < 4 ? Texels * bytes : 4)>;
  // The colour component that is stored in the i-th place.
  static constexpr int color(int i) { return O == Alpha ? 3 : O == BGRA && i % 2 == 0 ? 2 - i : i; }
};

// Calls f with the format's layout. Formats that the device does not have are never bound.
template <class Function>
QRN_INLINE void withFormat(uint format, Function f) {
  switch (format) {
    case 1: return f(Layout<uchar, 1, Unorm, Alpha>());
    case 10: return f(Layout<uchar, 1, Unorm, RGBA>());
    case 11: return f(Layout<uchar, 1, SRGB, RGBA>());
    case 13: return f(Layout<uchar, 1, Uint, RGBA>());
    case 20: return f(Layout<ushort, 1, Unorm, RGBA>());
    case 23: return f(Layout<ushort, 1, Uint, RGBA>());
    case QRN_R_HALF: return f(Layout<half, 1, Float, RGBA>());
    case 30: return f(Layout<uchar, 2, Unorm, RGBA>());
    case 31: return f(Layout<uchar, 2, SRGB, RGBA>());
    case 53: return f(Layout<uint, 1, Uint, RGBA>());
    case 54: return f(Layout<int, 1, Uint, RGBA>());
    case 55: return f(Layout<float, 1, Float, RGBA>());
    case 60: return f(Layout<ushort, 2, Unorm, RGBA>());
    case QRN_RG_HALF: return f(Layout<half, 2, Float, RGBA>());
    case QRN_RGBA8: return f(Layout<uchar, 4, Unorm, RGBA>());
    case 71: return f(Layout<uchar, 4, SRGB, RGBA>());
    case 73: return f(Layout<uchar, 4, Uint, RGBA>());
    case QRN_BGRA8: return f(Layout<uchar, 4, Unorm, BGRA>());
    case 81: return f(Layout<uchar, 4, SRGB, BGRA>());
    case 90: return f(Layout<uint, 1, Packed10, RGBA>());
    case 94: return f(Layout<uint, 1, Packed10, BGRA>());
    case 103: return f(Layout<uint, 2, Uint, RGBA>());
    case 105: return f(Layout<float, 2, Float, RGBA>());
    case QRN_RGBA16: return f(Layout<ushort, 4, Unorm, RGBA>());
    case QRN_RGBA_HALF: return f(Layout<half, 4, Float, RGBA>());
    case 123: return f(Layout<uint, 4, Uint, RGBA>());
    case 125: return f(Layout<float, 4, Float, RGBA>());
    case 240: return f(Layout<uchar, 2, YCC, LumaFirst>());
    case 241: return f(Layout<uchar, 2, YCC, ChromaFirst>());
    case 552: return f(Layout<ushort, 4, Wide10, BGRA>());
    case 576: return f(Layout<ushort, 1, Ten, RGBA>());
    case 577: return f(Layout<ushort, 1, Twelve, RGBA>());
    case 578: return f(Layout<ushort, 2, Ten, RGBA>());
    case 579: return f(Layout<ushort, 2, Twelve, RGBA>());
    case 588: return f(Layout<ushort, 1, ThreeInWord, RGBA>());
    case 589: return f(Layout<ushort, 2, ThreeInWord, RGBA>());
    case 601: return f(Layout<uchar, 4, SRGBUnderAlpha, RGBA>());
    case 602: return f(Layout<uchar, 4, SRGBUnderAlpha, BGRA>());
  }
}

template <class U>
QRN_INLINE like<U, float> numberOf(U small) {
  return to<like<U, float>>(to<like<U, int>>(small));
}

// x^2.4, for the pieces of the sRGB curve.
constexpr double power24(double x) {
  double square = x * x, root = 1;  // the fifth root of the square
  for (int i = 0; i < 60; i++) root = (4 * root + square / (root * root * root * root)) / 5;
  return square * root;
}
// Converts 8-bit sRGB to linear values by piecewise quadratic polynomials. Each piece has eight steps; the first two
// are the linear part of the curve, and the last is longer. The error is at most 1e-6, and 1 stays 1.
struct alignas(64) SRGBSteps {
  static constexpr int kPieces = 32, kShift = 5;
  static constexpr int pieceOf(int step) { return (step + kShift < 255 ? step + kShift : 255) / 8; }
  float c[3][kPieces], all[256];
  constexpr SRGBSteps() : c(), all() {
    const auto light = [](double s) { return s <= 0.04045 ? s / 12.92 : power24((s + 0.055) / 1.055); };
    for (int first = 0, last; first < 256; first = last + 1) {
      const int i = pieceOf(first);
      for (last = first; last < 255 && pieceOf(last + 1) == i;) last++;
      const double middle = (first + last) / 2.0, low = light(first / 255.0), high = light(last / 255.0),
                   slope = (light(middle / 255) - low) / (middle - first),
                   bend = ((high - low) / (last - first) - slope) / (last - middle);
      c[0][i] = (float)(low - slope * first + bend * first * middle);
      c[1][i] = (float)(slope - bend * (first + middle));
      c[2][i] = (float)bend;
    }
    for (int s = 0; s < 256; s++) {  // each step is rounded as by fma()
      const int i = pieceOf(s);
      all[s] = (float)((double)(float)((double)c[2][i] * s + c[1][i]) * s + c[0][i]);
    }
  }
};
inline constexpr SRGBSteps kLinear;

// Decodes one byte of each word.
QRN_INLINE float decodeSRGB(uint word, int byte) { return kLinear.all[word >> 8 * byte & 255]; }
QRN_INLINE Floats decodeSRGB(Uints word, int byte) {
#ifdef __AVX512F__
  // Picking from registers and computing takes a third of the time of 16 loads.
  const Floats step = numberOf(word >> 8 * byte & 255);
  const Uints piece = _mm512_adds_epu8(word, _mm512_set1_epi8(SRGBSteps::kShift)) >> 8 * byte + 3;
  const auto of = [&](const float(&all)[SRGBSteps::kPieces]) {
    return as_type<Floats>(pick(loadFrom<Uints>(all), loadFrom<Uints>(all + kWidth), (Ints)piece));
  };
  return fma(fma(of(kLinear.c[2]), step, of(kLinear.c[1])), step, of(kLinear.c[0]));
#else
  return _mm256_i32gather_ps(kLinear.all, word >> 8 * byte & 255, 4);
#endif
}

// Returns the coefficient of a piece, for one value or for a vector of them.
QRN_INLINE float ofPiece(const float (&all)[SRGBSteps::kPieces], int piece) { return all[piece]; }
QRN_INLINE Floats ofPiece(const float (&all)[SRGBSteps::kPieces], Ints piece) {
#ifdef __AVX512F__
  return as_type<Floats>(pick(loadFrom<Uints>(all), loadFrom<Uints>(all + kWidth), piece));
#else
  return _mm256_i32gather_ps(all, piece, 4);
#endif
}
// Decodes values between the 256 steps of a byte, which result from a division by alpha.
template <class F>
QRN_INLINE F decodeSRGB(F step) {
  constexpr float kSteps = 8;  // in each piece of the curve
  const auto piece = min(to<like<F, int>>(fma(step, 1 / kSteps, SRGBSteps::kShift / kSteps)), SRGBSteps::kPieces - 1);
  return fma(fma(ofPiece(kLinear.c[2], piece), step, ofPiece(kLinear.c[1], piece)), step, ofPiece(kLinear.c[0], piece));
}
template <class F>
static __attribute__((noinline)) F decodeBeyondSRGB(F step) {
  return ordinary_exp2(ordinary_log2(fma(step, 1 / (255 * 1.055f), 0.055f / 1.055f)) * 2.4f);
}
// Decodes colours that were premultiplied after the sRGB curve, to premultiplied linear colours. Nearly all texels of
// images are opaque or transparent, which is the fast path.
template <class U, class F = like<U, float>>
QRN_INLINE Color<F> decodeUnderAlpha(U word) {
  const F alpha = numberOf(word >> 24);
  if (__builtin_expect(!anyOf((word != 0) & (word < 0xff000000u)), true))
    return {decodeSRGB(word, 0), decodeSRGB(word, 1), decodeSRGB(word, 2), alpha};
  const F whole = 255 / max(alpha, (F)1.f), part = alpha * (1 / 255.f);
  F step[3], light[3];
  for (int i = 0; i < 3; i++) step[i] = numberOf(word >> 8 * i & 255) * whole, light[i] = decodeSRGB(step[i]);
  // Colours brighter than white, such as light that is added to an image.
  if (__builtin_expect(anyOf(max(max(step[0], step[1]), step[2]) > 255.5f), false))
    for (int i = 0; i < 3; i++) light[i] = step[i] > 255.5f ? decodeBeyondSRGB(step[i]) : light[i];
  return {light[0] * part, light[1] * part, light[2] * part, alpha};
}

template <class F>
QRN_INLINE F encodeSRGB(F linear) {
  const F s = saturate(linear);
  return s <= 0.0031308f ? s * 12.92f : fma(ordinary_exp2(ordinary_log2(s) * (1 / 2.4f)), 1.055f, -0.055f);
}

template <class U>
QRN_INLINE U bitsOf(U word, int first, int count) {
  return word >> first & ~0u >> (32 - count);
}
// Converts a value from 0 to 1 to the nearest integer from 0 to `most`.
template <class F>
QRN_INLINE like<F, uint> stepOf(F v, float most) {
  return to<like<F, uint>>(to<like<F, int>>(fma(v, most, 0.5f)));
}

// Where a format's values are proportional to the stored integers, texels are interpolated as these integers, and
// scaled to their range afterwards.
template <class L>
inline constexpr float kFull = L::kind == Unorm ? (float)((1ul << L::bits) - 1) : 1;
template <class L>
inline constexpr float kFullAlpha = L::kind == SRGB || L::kind == SRGBUnderAlpha ? 255 : kFull<L>;
template <class L, class F>
QRN_INLINE Color<F> inRange(Color<F> c) {
  for (int i = 0; i < 3; i++) c[i] *= 1 / kFull<L>;
  c[3] *= 1 / kFullAlpha<L>;
  return c;
}

template <class L, class U, class F = like<U, float>>
QRN_INLINE F decodeComponent(U raw) {
  typedef typename L::element E;
  if constexpr (L::kind == Ten)
    return numberOf(raw >> 6) * (1 / 1023.f);
  else if constexpr (L::kind == Twelve)
    return numberOf(raw >> 4) * (1 / 4095.f);
  else if constexpr (L::kind == Wide10)
    return (numberOf(raw >> 6) - 384.f) * (1 / 510.f);
  else if constexpr (L::bits == 32)
    return to<F>(as_type<like<U, E>>(raw));
  else if constexpr (L::kind == Float)
    return to<F>(as_type<like<U, half>>(to<like<U, ushort>>(raw)));
  else
    return numberOf(raw);
}
// Clamps finite numbers to the range of half floats, because infinity would spread to other pixels.
template <class F>
QRN_INLINE F inRangeOfHalf(F v) {
  typedef like<F, uint> U;
  constexpr uint kMost = 0x477fe000, kInfinity = 0x7f800000;
  const U bits = as_type<U>(v), sign = bits & 0x80000000u;
  return as_type<F>((bits ^ sign) - (kMost + 1) < kInfinity - (kMost + 1) ? sign | kMost : bits);
}
template <class L, class F, class U = like<F, uint>>
QRN_INLINE U encodeComponent(F v, bool alpha) {
  typedef typename L::element E;
  if constexpr (L::kind == Ten)
    return stepOf(saturate(v), 1023) << 6;
  else if constexpr (L::kind == Twelve)
    return stepOf(saturate(v), 4095) << 4;
  else if constexpr (L::kind == Wide10)
    return stepOf(clamp(v * 510.f + 384.f, 0.f, 1023.f), 1) << 6;
  else if constexpr (L::kind == SRGB)
    return stepOf(alpha ? saturate(v) : encodeSRGB(v), 255);
  else if constexpr (L::kind == Unorm)
    return stepOf(saturate(v), kFull<L>);
  else if constexpr (L::kind == Uint)
    return to<U>(clamp(v, 0.f, L::bits == 32 ? 2147483520.f : (float)(E) ~(E)0));
  else if constexpr (L::bits == 32)
    return as_type<U>(v);
  else
    return to<U>(as_type<like<F, ushort>>(to<like<F, half>>(inRangeOfHalf(v))));
}

// Decodes the first or second texel of each lane, before inRange() scales it. Missing colours are 0, a missing alpha is
// 1.
template <class L, class Word, int Count, int N, class F = vec<float, N>>
QRN_INLINE Color<F> decode(const Words<Word, Count, N>& w, int texel = 0) {
  constexpr int kBits = 8 * sizeof(Word);
  Color<F> c{0.f, 0.f, 0.f, kFullAlpha<L>};
  if constexpr (L::kind == Packed10) {
    for (int i = 0; i < 3; i++) c[L::color(i)] = numberOf(bitsOf(w.word[texel], 10 * i, 10)) * (1 / 1023.f);
    c[3] = numberOf(w.word[texel] >> 30) * (1 / 3.f);
  } else if constexpr (L::kind == SRGBUnderAlpha) {
    const Color<F> stored = decodeUnderAlpha(w.word[texel]);
    for (int i = 0; i < 4; i++) c[L::color(i)] = stored[i];
  } else {
#pragma unroll
    for (int i = 0; i < L::components; i++) {
      const int first = (texel * L::components + i) * L::bits;
      const auto word = to<vec<uint, N>>(w.word[first / kBits]);
      if constexpr (L::kind == SRGB)
        c[L::color(i)] = i < 3 ? decodeSRGB(word, first % kBits / 8) : numberOf(word >> first % kBits);
      else
        c[L::color(i)] = decodeComponent<L>(bitsOf(word, first % kBits, L::bits));
    }
  }
  return c;
}
template <class L, class F>
QRN_INLINE auto encode(const Color<F>& c) {
  typename L::template Stored<1, shape<F>::n> w{};
  typedef __remove_cvref(decltype(w.word[0])) Word;
  constexpr int kBits = 8 * sizeof(element<Word>);
  if constexpr (L::kind == Packed10) {
    for (int i = 0; i < 4; i++) w.word[0] |= stepOf(saturate(c[L::color(i)]), i < 3 ? 1023 : 3) << 10 * i;
  } else {
#pragma unroll
    for (int i = 0; i < L::components; i++)
      w.word[i * L::bits / kBits] |= to<Word>(encodeComponent<L>(c[L::color(i)], i == 3) << i * L::bits % kBits);
  }
  return w;
}

// One slice of a texture. Positions must be inside it. Colours are as decode() returns them.
template <class L>
struct Texels {
  uchar* base;
  long row;
  int width;
  QRN_INLINE Texels(const qrn_texture& t, uint slice) : base(t.base + slice * t.slice), row(t.row), width(t.width) {}
  template <class I>
  QRN_INLINE like<I, long> offset(I x, I y) const {
    return to<like<I, long>>(to<like<I, uint>>(y)) * row + to<like<I, long>>(to<like<I, uint>>(x * L::bytes));
  }

  template <class I>
  QRN_INLINE auto places(I x, I y, like<I, long> more = 0) const {
    return Places<long, shape<I>::n>(offset(x, y) + more);
  }

  // Reads texels at independent positions.
  template <class I, class F = like<I, float>>
  QRN_INLINE Color<F> at(I x, I y) const {
    constexpr int N = shape<I>::n;
    if constexpr (!L::shared) {
      return decode<L>(L::template Gathered<1, N>::gather(base, places(x, y)));
    } else if constexpr (L::kind == ThreeInWord) {
      typedef like<I, uint> U;
      Color<F> c{0.f, 0.f, 0.f, 1.f};
      for (uint i = 0; i < L::components; i++) {
        const U sample = to<U>(x) * L::components + i, word = sample / 3;
        const U bits = Words<uint, 1, N>::gather(base, places((I)0, y, to<like<I, long>>(4 * word))).word[0];
        c[i] = numberOf(bits >> 10 * (sample - 3 * word) & 1023) * (1 / 1023.f);
      }
      return c;
    } else {  // two texels share their chroma
      const auto pair = L::template Stored<2, N>::gather(base, places(x & ~1, y)).word[0];
      constexpr int luma = L::order == LumaFirst ? 0 : 8, chroma = 8 - luma;
      const auto byte = [](auto word, int first) { return numberOf(bitsOf(word, first, 8)) * (1 / 255.f); };
      // A row may end with half a pair: the Cr before it is the nearest.
      const I lastWhole = (I)(width < 2 ? 0 : (width & ~1) - 2);
      const I whole = (x & ~1) > lastWhole ? lastWhole : x & ~1;
      const F cr = width < 2 ? (F)(128 / 255.f)
                             : byte(L::template Stored<2, N>::gather(base, places(whole, y)).word[0], chroma + 16);
      return {cr, byte((x & 1) != 0 ? pair >> 16 : pair, luma), byte(pair, chroma), 1.f};
    }
  }
  // Reads consecutive texels of a row, from (x, y) on.
  QRN_INLINE Color<Floats> from(int x, int y) const {
    if constexpr (L::shared)
      return at(x + laneNumbers(), (Ints)y);
    else
      return decode<L>(L::template Stored<1, kWidth>::load(base + offset(x, y)));
  }
  template <class F>
  QRN_INLINE void put(int x, int y, const Color<F>& c) const {
    if constexpr (!L::shared) encode<L>(c).store(base + offset(x, y));
  }
};

}  // namespace quarn
