// Samples textures at one position or at a vector of positions, which may be infinite or NaN. All functions interpolate
// in the same steps, however they load the texels, so that they give the same bits.
#pragma once
#include "Quarn/Texel.h"

namespace quarn {

// Positions along one axis, as the texel before each and the weight of the next one.
template <class F>
struct Position {
  typedef like<F, int> I;
  I texel;
  F weight;
  int size;
  bool between;  // whether any position lies between two texels

  QRN_INLINE Position(F p, uint size, uint sampler) : size(size) {
    const bool linear = sampler & QRN_LINEAR;
    p = p * (sampler & QRN_PIXELS ? 1.f : (float)size) - (linear ? 0.5f : 0.f);
    p = clamp(p, -2.f, 1e9f);  // so that it fits an integer
    const F whole = floor(p);
    texel = to<I>(whole);
    weight = linear ? p - whole : (F)0.f;
    between = anyOf(weight != 0.f);
  }
  QRN_INLINE auto has(I v) const { return to<like<F, uint>>(v) < (uint)size; }
  QRN_INLINE I nearest(I v) const { return clamp(v, 0, size - 1); }
  // If the edge is repeated, a position on a texel beyond it moves to the outermost texel.
  QRN_INLINE void comeInside(uint sampler) {
    if (!between && !(sampler & QRN_CLAMP_TO_ZERO)) texel = nearest(texel);
  }
  QRN_INLINE auto inside() const { return to<like<F, uint>>(texel) < (uint)(size - between); }
  QRN_INLINE auto near() const { return to<like<F, uint>>(texel + 1) <= (uint)size; }
};

// A texel with a weight of 0 is skipped, because infinity times 0 is NaN.
template <class L, class F>
QRN_INLINE Color<F> mixed(Color<F> a, const Color<F>& b, F weight) {
  for (int i = 0; i < 4; i++) {
    const F m = fma(b[i] - a[i], weight, a[i]);
    a[i] = L::kind != Float ? m : weight != 0.f ? m : a[i];
  }
  return a;
}

template <class C, class F>
QRN_INLINE Color<F> orNothing(C there, Color<F> c) {
  for (int i = 0; i < 4; i++) c[i] = there ? c[i] : (F)0.f;
  return c;
}

// Returns f(0), or interpolates between f(0) and f(1) if any position lies between two texels.
template <class L, class W, class Fetch>
QRN_INLINE auto along(const Position<W>& p, Fetch f) {
  const auto first = f(0);
  return p.between ? mixed<L>(first, f(1), to<__remove_cvref(decltype(first[0]))>(p.weight)) : first;
}

template <class L, class F>
QRN_INLINE Color<F> sampleAnywhere(Texels<L> t, uint sampler, const Position<F>& x, const Position<F>& y) {
  const bool zero = sampler & QRN_CLAMP_TO_ZERO;
  if (zero && !anyOf(x.near() & y.near())) return {};
  Color<F> rows[2], texels[2];
#pragma nounroll
  for (int dy = 0; dy <= y.between; dy++) {
#pragma nounroll
    for (int dx = 0; dx <= x.between; dx++) {
      texels[dx] = t.at(x.nearest(x.texel + dx), y.nearest(y.texel + dy));
      if (zero) texels[dx] = orNothing(x.has(x.texel + dx) & y.has(y.texel + dy), texels[dx]);
    }
    rows[dy] = along<L>(x, [&](int dx) { return texels[dx]; });
  }
  return inRange<L>(along<L>(y, [&](int dy) { return rows[dy]; }));
}

// Interpolates between texels and their right neighbours. Each load gets both.
template <class L, class Offset>
QRN_INLINE Color<Floats> mixedPairs(Texels<L> t, int rowsDown, const Places<Offset, kWidth>& places, Floats across) {
  const auto pairs = L::template Gathered<2, kWidth>::gather(t.base + rowsDown * t.row, places);
  return mixed<L>(decode<L>(pairs, 0), decode<L>(pairs, 1), across);
}

// Samples at positions whose texels are all inside the texture.
template <class L>
QRN_INLINE Color<Floats> sampleInside(Texels<L> t, const Position<Floats>& x, const Position<Floats>& y) {
  const auto places = t.places(x.texel, y.texel);
  return inRange<L>(along<L>(y, [&](int dy) QRN_LAMBDA {
    if (x.between) return mixedPairs(t, dy, places, x.weight);
    return decode<L>(L::template Gathered<1, kWidth>::gather(t.base + dy * t.row, places));
  }));
}

// Loads neighbouring texels of a row as 32-bit words, for picked().
template <class L>
QRN_INLINE auto wordsFrom(const uchar* first) {
  if constexpr (L::bytes < 4)
    return Words<uint, 1, kWidth>{to<Uints>(loadFrom<vec<Unsigned<L::bytes>, kWidth>>(first))};
  else
    return Words<uint, L::bytes / 4, kWidth>::load(first);
}

// In scaled images, the texels of a vector of threads lie close together in one row. Two whole vectors of texels are
// loaded, beginning with the first one or at the end of the row, and the needed texels are picked from them.
QRN_INLINE int firstLoaded(const Position<Floats>& x) { return min(x.texel[0], x.size - 2 * kWidth); }
QRN_INLINE Ints closeTogether(const Position<Floats>& x) {
  const int first = firstLoaded(x);
  if (first < 0) return 0;
  return (Uints)(x.texel - first) < 2u * kWidth - x.between;
}
template <class L>
QRN_INLINE Color<Floats> sampleClose(Texels<L> t, const Position<Floats>& x, const Position<float>& y) {
  return inRange<L>(along<L>(y, [&](int dy) QRN_LAMBDA {
    const uchar* row = t.base + t.offset(firstLoaded(x), y.texel + dy);
    const auto first = wordsFrom<L>(row), second = wordsFrom<L>(row + kWidth * L::bytes);
    return along<L>(x,
                    [&](int dx) QRN_LAMBDA { return decode<L>(picked(first, second, x.texel - firstLoaded(x) + dx)); });
  }));
}

}  // namespace quarn
