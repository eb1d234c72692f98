// The CPU form of kernels that are built at run time. The device's compiler makes it from their GPU function, together
// with code that reads and writes the planes of a row.
#pragma once
#include <memory>
#include <vector>

#include "Quarn/Call.h"
#include "kernel/kernel.h"
#include "software/software-dag.h"

namespace VL {

class CompiledKernel {
 public:
  // Null, with a log message, if the function can't be compiled. Also null for kernels that write anywhere in their
  // destination, and for those that compute four pixels from colours at one position.
  static std::unique_ptr<const CompiledKernel> make(const Kernel&, const Ref<QRNFunction>&);
  // The function under the kernel's name. It is valid as long as this object.
  SWFunction function(const char* name) const;

 private:
  struct Input {
    KernelArgumentType type;
    uint32_t offset;  // in bytes, within the block whose length is `size_`
  };
  CompiledKernel() = default;
  static bool row(const SWRow&);
  bool run(const SWRow&) const;

  Ref<QRNComputePipelineState> pipeline_;
  std::vector<Input> inputs_;
  bool writes_ = false;  // writes its pixels to a texture, which is bound last
  size_t size_ = 0;      // size in bytes of the block with all that a row reads and writes
};

// The device's number of a format that compiled kernels can read directly, or 0.
uint32_t quarn_format_for_sampling(PixelFormat);

}  // namespace VL
