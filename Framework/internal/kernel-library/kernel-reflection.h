// What a kernel's text says of it, in one record from which its object is made.
#pragma once
#include "Basework/Error.h"
#include "kernel-library/kernel-pool.h"
#include "kernel/kernel.h"

namespace VL {

struct KernelReflection {
  KernelKind kind = KernelKind::General;
  KernelReturnType returnType = KernelReturnType::None;
  std::string name, source;
  KernelArguments arguments;
  uint32_t flags = 0;
  PixelFormat outputFormat = kVLFormatNil;
  bool hasSampler = false;

  // From a kernel of a pool. False, with an error and a message in the log, when no kernel object can be made of it.
  bool reflect(const KernelPool&, int index, Ref<BWError>* = nullptr);
  // A blend kernel's is a colour kernel.
  Ref<const Kernel> makeKernel() const;
};

// The error of everything that makes kernels.
inline constexpr const char* kKernelErrorDomain = "VLKernel";
void VLKernelError(Ref<BWError>*, int code, std::string_view message);

}  // namespace VL
