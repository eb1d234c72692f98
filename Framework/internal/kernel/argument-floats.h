// Arguments as the programs of OpenCL and OpenGL take them: all in floats, also those that a kernel declares as halves.
#pragma once
#include "kernel/kernel.h"
#include "values/vector.h"

namespace VL {

// A scalar or vector is one line; a matrix has as many lines as each has numbers. What the value lacks is 0.
struct ArgumentFloats {
  uint32_t lines = 0, length = 0;  // 0 for a type that is not made of floats
  float values[16] = {};           // without gaps

  ArgumentFloats(const Vector&, KernelArgumentType);
  // A transform whole, as 3 x 3, or the one row of it that the type names, as four numbers.
  ArgumentFloats(const Affine&, KernelArgumentType);

  bool is_matrix() const { return lines > 1; }
};

}  // namespace VL
