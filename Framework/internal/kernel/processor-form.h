// Which kernels the processor can run by themselves, pixel for pixel.
#pragma once
#include "kernel/kernel.h"

namespace VL {

// Whether a function of the device can be compiled for the processor. Kernels that write their destination wherever
// they like need the whole of it, and those that make four pixels from the colours at one place have those of only one.
inline bool fits_processor(const Kernel& kernel) {
  const KernelReturnType returns = kernel.returnType();
  if (kernel.outputSize() == ISize{2, 2}) return !kernel.num_sample_arguments() && returns != KernelReturnType::Float2;
  return returns != KernelReturnType::None && kernel.outputSize() == ISize{1, 1};
}

}  // namespace VL
