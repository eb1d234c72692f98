// A pool of kernels compiled from client text, behind the functions of quill.h.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "Quill/Compiler.h"
#include "Quill/quill.h"

namespace quill {

struct PoolKernel {
  const Function* function;
  std::string printed;
};

class Pool {
 public:
  void add(std::string_view text);
  void addLibrary(std::string_view text) { compiler_.addLibrary(text); }
  const Compiler& compiler() const { return compiler_; }
  const std::vector<std::unique_ptr<PoolKernel>>& kernels() const { return kernels_; }

 private:
  Compiler compiler_;
  std::vector<std::unique_ptr<PoolKernel>> kernels_;
};

}  // namespace quill
