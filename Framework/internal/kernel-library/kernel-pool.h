// Compiles an application's kernel text to kernels that can be reflected and rendered.
#pragma once
#include <string>
#include <string_view>

#include "Quill/quill.h"
#include "kernel-library/compile-messages.h"
#include "kernel-library/kernel-library.h"

namespace VL {

// Definitions that stand before functions generated from the kernel language, so that they compile with
// the runtime header.
std::string_view quarn_prelude();

class KernelPool {
 public:
  // Compiles the text with the standard library and reports its messages. `compatible`: known faulty kernels of
  // applications are corrected first.
  KernelPool(const Ref<BWString>& text, bool compatible, CompileMessages* messageLog = nullptr);
  ~KernelPool() { quill_filter_kernelpool_destroyPool(pool_); }
  KernelPool(const KernelPool&) = delete;
  KernelPool& operator=(const KernelPool&) = delete;

  const quill_kernelpool* get() const { return pool_; }
  bool hasErrors() const { return errors_; }  // the kernels without errors can still be used
  int count() const { return quill_filter_kernelpool_getNumKernels(pool_); }

  // GPU-language source with a stitchable function for each kernel, except for those that write their pixels
  // themselves. It begins with the prelude and needs the runtime header. Empty if there are no such kernels.
  std::string quarnSource() const;
  // The functions of quarnSource() as a library, which is compiled on demand and shared by all kernels of the pool.
  const Ref<VLKernelLibrary>& library() const;
  std::string functionName(int index) const;  // the name of a kernel's function in library()

 private:
  quill_kernelpool* const pool_;
  bool errors_ = false;
  mutable Ref<VLKernelLibrary> library_;
};

}  // namespace VL
