// Arguments as the programs of OpenCL and OpenGL take them: all in floats, also those that a kernel declares as halves.
#pragma once
#include "kernel/kernel.h"
#include "values/vector.h"

namespace VL {

// A scalar or vector is one line; matrices are square. Components that the value lacks are 0.
struct ArgumentFloats {
  uint32_t lines = 0, length = 0;  // 0 for a type that is not made of floats
  float values[16] = {};           // line after line, without gaps

  ArgumentFloats(const Vector&, KernelArgumentType);
  // The whole transform as 3 x 3 numbers, or the one row that the type names, as four.
  ArgumentFloats(const Affine&, KernelArgumentType);

  bool is_matrix() const { return lines > 1; }
};

}  // namespace VL
