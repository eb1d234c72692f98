// Implements texture2d::write_mean(), which makes chroma planes: a block of threads, two columns wide and one or two
// rows high, writes the average of its colours to one texel. All threads of a block run on one worker, row by row, so
// the worker only keeps the sums of its last row. Blocks at the edges have fewer threads, and no thread knows whether
// it is the last one: so each writes the average so far.
#pragma once
#include "Quarn/Texel.h"
#include "Quarn/TextureFunctions.h"

namespace quarn {

template <class L>
class BlockMeans {
 public:
  QRN_INLINE BlockMeans(const qrn_texture& t, uint rows, uint y)
      : texels(t, 0),
        sums(quarnWorkerMemory((L::components + 1ul) * t.width)),
        width(t.width),
        row(rows > 1 ? y / 2 : y),
        secondRow(rows > 1 && y & 1) {}

  QRN_INLINE void add(uint x, Color<float> c) const {
    const bool first = !secondRow && !(x & 1);
    const float threads = *threadsAt(x / 2) = first ? 1 : *threadsAt(x / 2) + 1;
    for (int i = 0; i < L::components; i++) {
      float &sum = *sumAt(i, x / 2), &v = c[L::color(i)];
      sum = first ? held(v) : sum + held(v);
      v = sum / threads;
    }
    texels.put(x / 2, row, c);
  }

  // Adds two vectors of neighbouring threads. x must be even.
  QRN_INLINE void add(uint x, const qrn_lanes& lanes) const {
    Color<Floats> mean{};
    for (int i = 0; i < L::components; i++) {
      const auto both = loadFrom<vec<float, 2 * kWidth>>(lanes.color[L::color(i)]);
      Floats left, right;
      for (int k = 0; k < kWidth; k++) left[k] = both[2 * k], right[k] = both[2 * k + 1];
      const Floats sum = (secondRow ? loadFrom<Floats>(sumAt(i, x / 2)) + held(left) : held(left)) + held(right);
      storeTo(sumAt(i, x / 2), sum);
      mean[L::color(i)] = sum * (secondRow ? 0.25f : 0.5f);
    }
    storeTo(threadsAt(x / 2), (Floats)2.f);
    texels.put(x / 2, row, mean);
  }

 private:
  // Each value is clamped to the texture's range before it is averaged.
  template <class F>
  static QRN_INLINE F held(F v) {
    return L::kind == Float ? v : saturate(v);
  }
  QRN_INLINE float* sumAt(int component, uint column) const { return sums + component * width + column; }
  QRN_INLINE float* threadsAt(uint column) const { return sumAt(L::components, column); }

  const Texels<L> texels;
  float* const sums;
  const long width;
  const uint row;
  const bool secondRow;
};

}  // namespace quarn
