// The road of a client's kernel text to kernels that can be reflected and rendered.
#pragma once
#include <string>
#include <string_view>

#include "Quill/quill.h"
#include "kernel-library/compile-messages.h"
#include "kernel-library/kernel-library.h"

namespace VL {

// What stands in front of functions that come from the kernel language: it lets them compile over the runtime header.
std::string_view quarn_prelude();

class KernelPool {
 public:
  // Compiles the text with the standard library and reports its messages. `compatible`: known faulty client kernels are
  // put right first.
  KernelPool(const Ref<BWString>& text, bool compatible, CompileMessages* messageLog = nullptr);
  ~KernelPool() { quill_filter_kernelpool_destroyPool(pool_); }
  KernelPool(const KernelPool&) = delete;
  KernelPool& operator=(const KernelPool&) = delete;

  const quill_kernelpool* get() const { return pool_; }
  bool hasErrors() const { return errors_; }  // kernels without any are there all the same
  int count() const { return quill_filter_kernelpool_getNumKernels(pool_); }

  // The kernels that write nothing themselves as stitchable functions of the GPU language, with the prelude; the
  // runtime header goes before it. Empty when there are none.
  std::string quarnSource() const;
  // The same as a library, which compiles when it is needed. One for all kernels of the pool.
  const Ref<VLKernelLibrary>& library() const;
  std::string functionName(int index) const;  // what a kernel is called there

 private:
  quill_kernelpool* const pool_;
  bool errors_ = false;
  mutable Ref<VLKernelLibrary> library_;
};

}  // namespace VL
