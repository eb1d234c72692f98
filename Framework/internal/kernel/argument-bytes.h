#pragma once
#include <cstddef>

#include "kernel/kernel.h"
#include "values/vector.h"

namespace VL {

// Writes a value in the layout of the GPU language: at most 64 bytes, and no more than the argument has. Returns the
// number of bytes.
size_t copy_argument(const Vector&, KernelArgumentType, void* to);

}  // namespace VL
