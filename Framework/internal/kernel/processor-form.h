// Tells which kernels can be compiled for the CPU.
#pragma once
#include "kernel/kernel.h"

namespace VL {

// Whether a kernel's GPU function can run on the CPU, which calls it for one pixel at a time. That excludes kernels
// that write anywhere in their destination, and those that compute four pixels from colours at one position.
inline bool fits_processor(const Kernel& kernel) {
  const KernelReturnType returns = kernel.returnType();
  if (kernel.outputSize() == ISize{2, 2}) return !kernel.num_sample_arguments() && returns != KernelReturnType::Float2;
  return returns != KernelReturnType::None && kernel.outputSize() == ISize{1, 1};
}

}  // namespace VL
