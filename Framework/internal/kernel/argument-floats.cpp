#include "kernel/argument-floats.h"

#include <algorithm>

namespace VL {

ArgumentFloats::ArgumentFloats(const Vector& v, KernelArgumentType type) {
  if (type == kArgument_color) type = kArgument_float4;
  if (type < kArgument_float || type > kArgument_half4x4) return;
  // Types are numbered in this order: a scalar, vectors of 2 to 4 numbers, matrices of 2 to 4 rows. Those of floats
  // come first, then those of halves.
  const auto shape = static_cast<uint32_t>(type - (type >= kArgument_half ? kArgument_half : kArgument_float));
  length = shape < 4 ? shape + 1 : shape - 2;
  lines = shape < 4 ? 1 : length;
  std::copy_n(v.values, std::min(v.count, lines * length), values);
}

ArgumentFloats::ArgumentFloats(const Affine& m, KernelArgumentType type) {
  const bool first = type == kArgument_sampler_transform_row0 || type == kArgument_vertex_transform_row0;
  const bool second = type == kArgument_sampler_transform_row1 || type == kArgument_vertex_transform_row1;
  const double matrix[] = {m.a, m.c, m.tx, m.b, m.d, m.ty, 0, 0, 1};
  const bool row = first || second;
  lines = row ? 1 : 3;
  length = row ? 4 : 3;
  std::transform(matrix + 3 * second, matrix + 3 * (second + lines), values, [](double v) { return float(v); });
}

}  // namespace VL
