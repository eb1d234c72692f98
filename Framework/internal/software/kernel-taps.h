// The row form of kernels that sample the same number of points for every pixel, at positions that don't depend on
// sampled colours. The body runs twice over the row: first to collect the positions, then to compute with the colours
// read there. In between, the points of each tap are read together for the whole row.
#pragma once
#include "software/kernel-runtime.h"

namespace vlk {

// tap_form() runs one kernel body with two sampler types, and the overloads of sample() decide
// what a call does: store a position or fetch a colour. Both passes share an array of taps, in
// which each sampler parameter owns a consecutive stretch. Calls find their tap by counting, so
// the body must sample each parameter equally often and in the same order for each pixel and in
// both passes. The order is fixed: collect() fills the positions, readTaps() fills the colours,
// play() uses them.
template <class Source>
struct TapSampler {
  const Source* source;
  VL::Tap* taps;
  // A pointer, so that copies of the sampler passed to helper functions go on with the same count.
  int* next;  // index of the next tap
  int pixel;
};
// A type of its own, so that overloads of sample() can tell the passes apart at compile time.
template <class Source>
struct TapCollector : TapSampler<Source> {};
template <class Source>
struct TapPlayer : TapSampler<Source> {};

VL_INLINE vec2 inPixels(const SamplerObj* s, vec2 p) { return mapped(s->transform, p); }
// Points for a bare pixel sampler are passed on as they are, without a transform.
VL_INLINE vec2 inPixels(const VL::PixelSampler*, vec2 p) { return p; }

template <class Source>
VL_INLINE vec4 sample(const TapCollector<Source>& s, vec2 place) {
  const vec2 p = inPixels(s.source, place);
  VL::Tap& tap = s.taps[(*s.next)++];
  tap.x[s.pixel] = p.x, tap.y[s.pixel] = p.y;
  // The first pass discards the body's result, so zero will do. A position computed from this
  // colour would be wrong.
  return {};
}
template <class Source>
VL_INLINE vec4 sample(const TapPlayer<Source>& s, vec2) {
  // The position is ignored: the count alone leads to the tap that the collector filled at the
  // same call.
  const VL::Tap& tap = s.taps[(*s.next)++];
  return {tap.color[0][s.pixel], tap.color[1][s.pixel], tap.color[2][s.pixel], tap.color[3][s.pixel]};
}
template <class Sampler>
VL_INLINE vec4 texture2D(const Sampler& s, vec2 p) {
  return sample(s, p);
}
// Takes the common base, so samplerExtent() works in both passes without using up a tap.
VL_INLINE const SamplerObj* objectOf(const TapSampler<SamplerObj>& s) { return s.source; }

}  // namespace vlk

namespace VL {

// The parameter code of a sampler from which the body reads `Count` points.
template <class Code, int Count>
struct Tapped : Code {
  // Must match the number of reads per pixel. One read too many would run into the taps of the
  // next parameter.
  static constexpr int kTaps = Count;
};
template <class Code, int Count>
struct RowArgument<Tapped<Code, Count>> : RowArgument<Code> {
  using RowArgument<Code>::RowArgument;
};

// Other parameters count as 0, so that sums over all parameters yield the number of taps.
template <class Code>
inline constexpr int tapsOf = 0;
template <class Code, int Count>
inline constexpr int tapsOf<Tapped<Code, Count>> = Count;

template <template <class> class, class Code>
VL_INLINE auto tapArgument(const RowArgument<Code>& argument, Tap*, int*, int i) {
  return argument[i];
}
template <template <class> class Sampler, class Code, int Count>
VL_INLINE auto tapArgument(const RowArgument<Tapped<Code, Count>>& argument, Tap* taps, int* next, int i) {
  using Source = std::remove_cvref_t<decltype(*argument[i])>;
  // The inner braces initialise the base class, which holds all the fields.
  return Sampler<Source>{{argument[i], taps, next, i}};
}

inline const PixelSampler* pixelsOf(const SamplerObj* s) { return s->sampler; }
inline const PixelSampler* pixelsOf(const PixelSampler* s) { return s; }
template <class Code>
void readTaps(const RowArgument<Code>&, Tap*&, int) {}
template <class Code, int Count>
void readTaps(const RowArgument<Tapped<Code, Count>>& argument, Tap*& taps, int count) {
  // The sampler is the same for the whole row, so that of pixel 0 serves for all.
  pixelsOf(argument[0])->read(taps, Count, count);
  // Moves the caller's pointer to the next parameter's stretch, in step with the offsets that
  // body() computes.
  taps += Count;
}

template <class Body, class... Codes>
struct TapForm {
  static constexpr int kTaps = (tapsOf<Codes> + ...);

  template <template <class> class Sampler, size_t... K>
  VL_INLINE static vec4 body(Tap* taps, const float* x, const float* y, int i, std::index_sequence<K...>,
                             const RowArgument<Codes>&... arguments) {
    // Counters start afresh for each pixel, at the parameter's first tap. Parameters with 2, 0 and
    // 3 taps start at 0, 2 and 2.
    int next[sizeof...(Codes)] = {}, first = 0;
    ((next[K] = first, first += tapsOf<Codes>), ...);
    return Body::at(tapArgument<Sampler>(arguments, taps, next + K, i)..., vec2{x[i], y[i]});
  }
  template <size_t... K>
  VL_INLINE static void collectAll(const SWRow& row, Tap* taps, std::index_sequence<K...> k) {
    const std::tuple<RowArgument<Codes>...> arguments(RowArgument<Codes>(row.inputs[K])...);
    const float *x = row.x, *y = row.y;
    const int count = row.count;
    VL_ROW_LOOP
    for (int i = 0; i < count; i++) body<vlk::TapCollector>(taps, x, y, i, k, std::get<K>(arguments)...);
  }
  template <size_t... K>
  VL_INLINE static void playAll(const SWRow& row, Tap* taps, std::index_sequence<K...> k) {
    const std::tuple<RowArgument<Codes>...> arguments(RowArgument<Codes>(row.inputs[K])...);
    const RowPlanes to = row.output;
    const float *x = row.x, *y = row.y;
    const int count = row.count;
    VL_ROW_LOOP
    for (int i = 0; i < count; i++)
      storeInRow(to, i, body<vlk::TapPlayer>(taps, x, y, i, k, std::get<K>(arguments)...));
  }
  VL_INLINE static void collect(const SWRow& row, Tap* taps) {
    collectAll(row, taps, std::index_sequence_for<Codes...>());
  }
  VL_INLINE static void play(const SWRow& row, Tap* taps) { playAll(row, taps, std::index_sequence_for<Codes...>()); }
};
template <class Body, class... Codes>
bool tap_form(const SWRow& row) {
  using Form = TapForm<Body, Codes...>;
  // Returns before anything is written, so the caller may still compute the row in another way.
  if (!fitsRow<Codes...>(row)) return false;
  Tap taps[Form::kTaps], *next = taps;
  in_best_form<Form::collect>(row, taps);
  // A fold over the comma runs from left to right, so `in` and `next` advance together in
  // parameter order.
  const SWRow::Input* in = row.inputs;
  (readTaps(RowArgument<Codes>(*in++), next, row.count), ...);
  in_best_form<Form::play>(row, taps);
  return true;
}

}  // namespace VL
