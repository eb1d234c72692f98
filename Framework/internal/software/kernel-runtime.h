// What generated kernel code includes: the kernel language's functions, and the loops that run a kernel's body over
// rows.
#pragma once
#include <tuple>

#include "software/kernel-math.h"
#include "software/pixel-sampler.h"
#include "software/processor.h"
#include "software/software-dag.h"

// Samplers of kernel texts. Bodies are templates over the sampler's type: these functions read at once, those in
// kernel-taps.h in two passes.
namespace vlk {

VL_INLINE vec4 sample(const SamplerObj* s, vec2 p) { return s->sampler->read(mapped(s->transform, p)); }
VL_INLINE vec4 texture2D(const VL::PixelSampler* s, vec2 p) { return s->read(p); }

VL_INLINE const SamplerObj* objectOf(const SamplerObj* s) { return s; }
template <class Sampler>
VL_INLINE vec2 samplerTransform(const Sampler&, vec2 p) {
  return p;
}
template <class Sampler>
VL_INLINE vec2 samplerCoord(const Sampler&, vec2 destCoord) {
  return destCoord;
}
template <class Sampler>
VL_INLINE vec4 samplerExtent(const Sampler& s) {
  return objectOf(s)->extent;
}

}  // namespace vlk

namespace VL {

// One argument of a kernel's body in a row; [i] is its value at pixel i. fits() tells whether the row provides
// it in this form.
template <class Code>
struct RowArgument {
  using type = typename Code::type;
  explicit RowArgument(const SWRow::Input& in) { std::memcpy(&value, in.slot, sizeof value); }
  static bool fits(const SWRow::Input& in) { return in.slot; }
  VL_INLINE type operator[](int) const { return value; }
  type value;
};
template <>
struct RowArgument<adapter::S> {
  explicit RowArgument(const SWRow::Input& in) : planes(in.planes) {}
  static bool fits(const SWRow::Input& in) { return in.planes.component[0]; }
  VL_INLINE vec4 operator[](int i) const {
    return {planes.component[0][i], planes.component[1][i], planes.component[2][i], planes.component[3][i]};
  }
  RowPlanes planes;
};
template <>
struct RowArgument<adapter::SR> {
  explicit RowArgument(const SWRow::Input& in) : value(in.sampler) {}
  static bool fits(const SWRow::Input& in) { return in.sampler; }
  VL_INLINE const SamplerObj* operator[](int) const { return value; }
  const SamplerObj* value;
};
template <class... Codes>
bool fitsRow(const SWRow& row) {
  const SWRow::Input* in = row.inputs;
  return (RowArgument<Codes>::fits(*in++) && ...);
}

VL_INLINE void storeInRow(const RowPlanes& to, int i, vec4 v) {
  to.component[0][i] = v.x, to.component[1][i] = v.y, to.component[2][i] = v.z, to.component[3][i] = v.w;
}
VL_INLINE void storeInRow(const RowPlanes& to, int i, vec2 v) { to.component[0][i] = v.x, to.component[1][i] = v.y; }

// The row form of a kernel. Body::at(arguments..., destination coordinate) is the kernel's text.
template <class Body, class... Codes>
struct RowForm {
  VL_INLINE static void loop(const RowPlanes to, const float* x, const float* y, int count,
                             const RowArgument<Codes>... arguments) {
    VL_ROW_LOOP
    for (int i = 0; i < count; i++) storeInRow(to, i, Body::at(arguments[i]..., vec2{x[i], y[i]}));
  }
  template <size_t... K>
  VL_INLINE static void unpack(const SWRow& row, std::index_sequence<K...>) {
    loop(row.output, row.x, row.y, row.count, RowArgument<Codes>(row.inputs[K])...);
  }
  VL_INLINE static void run(const SWRow& row) { unpack(row, std::index_sequence_for<Codes...>()); }
};
template <class Body, class... Codes>
bool row_form(const SWRow& row) {
  if (!fitsRow<Codes...>(row)) return false;
  in_best_form<RowForm<Body, Codes...>::run>(row);
  return true;
}

}  // namespace VL
