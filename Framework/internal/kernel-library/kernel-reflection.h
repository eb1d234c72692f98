// The properties of a kernel, as read from its text or its function. The kernel object is made from them.
#pragma once
#include "kernel-library/kernel-error.h"
#include "kernel-library/kernel-library.h"
#include "kernel-library/kernel-pool.h"
#include "kernel/kernel.h"

namespace VL {

struct KernelReflection {
  KernelKind kind = KernelKind::General;
  KernelReturnType returnType = KernelReturnType::None;
  std::string name, source;
  std::string function;          // the name of the kernel's function in `library`
  Ref<VLKernelLibrary> library;  // the library that has the kernel's function
  KernelArguments arguments;     // if there is a function, also those that the system supplies
  std::vector<bool> halves;      // for each argument, whether the function takes a colour there in half precision
  uint32_t flags = 0;
  PixelFormat outputFormat = kVLFormatNil;
  ISize outputSize{1, 1};
  bool hasSampler = false;
  bool writes = false;       // writes its pixels itself, or tries to
  bool isStitchable = true;  // whether the function can be stitched; otherwise it is linked by name

  // From a kernel of a pool, or from a function of a library. False, with an error and a message in the log, when no
  // kernel object can be made of it.
  bool reflect(const KernelPool&, int index, Ref<BWError>* = nullptr);
  bool reflect(const Ref<VLKernelLibrary>&, std::string_view function, Ref<BWError>* = nullptr);

  // Uses the function that the pool's library has for this kernel.
  void take_function(const KernelPool&);
  // Uses another function of the same name, but keeps what the text says.
  void take_function(const KernelReflection&);
  // The function constants that an application can set: type codes by name.
  Ref<BWDictionary> function_constants() const;

  // Blend kernels become colour kernels.
  Ref<const Kernel> makeKernel(const Ref<BWDictionary>& constants = nullptr,
                               const Ref<BWDictionary>& constantTypes = nullptr) const;
};

}  // namespace VL
