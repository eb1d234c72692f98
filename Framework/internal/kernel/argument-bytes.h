#pragma once
#include <cstddef>

#include "kernel/kernel.h"
#include "values/vector.h"

namespace VL {

// A value as functions of the GPU language take it, at most 64 bytes and no more than the argument has. Returns how
// many were written.
size_t copy_argument(const Vector&, KernelArgumentType, void* to);

}  // namespace VL
