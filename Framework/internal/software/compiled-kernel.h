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
  // destination themselves, make several pixels at once, or take memory.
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
  size_t size_ = 0;  // of the block that holds what one row reads and writes
};

// The device's number of a format that compiled kernels read as it is, or 0.
uint32_t quarn_format_for_sampling(PixelFormat);

}  // namespace VL
