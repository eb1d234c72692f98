// The CPU form of kernels that are built at run time: the device's compiler makes it from their GPU function, with code
// around that reads and writes the planes of a row.
#pragma once
#include <memory>
#include <vector>

#include "Quarn/Call.h"
#include "kernel/kernel.h"
#include "software/software-dag.h"

namespace VL {

class CompiledKernel {
 public:
  // Null, with the reason in the log, when the function can't be compiled; null for kernels that write their
  // destination wherever they like, and for those that make four pixels from the colours at one place.
  static std::unique_ptr<const CompiledKernel> make(const Kernel&, const Ref<QRNFunction>&);
  // Of the kernel's name. Valid as long as this object.
  SWFunction function(const char* name) const;

 private:
  struct Input {
    KernelArgumentType type;
    uint32_t offset;  // in the block
  };
  CompiledKernel() = default;
  static bool row(const SWRow&);
  bool run(const SWRow&) const;

  Ref<QRNComputePipelineState> pipeline_;
  std::vector<Input> inputs_;
  bool writes_ = false;  // its pixels to a texture, which is the last one
  size_t size_ = 0;      // of the block that holds what one row reads and writes
};

// The device's number of a format that compiled kernels read as it is, or 0.
uint32_t quarn_format_for_sampling(PixelFormat);

}  // namespace VL
