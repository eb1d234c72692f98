/*
 * Compiles kernel text in a pool and offers the result as GPU source or as a library. The
 * constructor does the compiling and reports messages; the source and the library are derived from
 * the pool's kernels later, on request.
 */
#include "kernel-library/kernel-pool.h"

#include "Quill/Pool.h"
#include "Quill/Print.h"
#include "core/log.h"
#include "kernel-library/compatibility.h"

namespace VL {

std::string_view quarn_prelude() {
  static constexpr std::string_view text =
#include "kernel-library/quarn-prelude.qrn.inc"
      ;
  return text;
}

KernelPool::KernelPool(const Ref<BWString>& text, bool compatible, CompileMessages* messageLog)
    : pool_(quill_filter_kernelpool_createPool()) {
  // The messages are reported against this text as well, so their line numbers fit the corrected
  // version.
  const Ref<BWString> source =
      compatible && !VL_DISABLE_CRUFT_COMPATABILITY() ? modifiedKernelStringForQuill(text) : text;
  pool_->addLibrary(quill::Compiler::standardLibrary());
  pool_->add(source->c_str());  // ends at the first zero, since texts from C programs may have other bytes after it
  errors_ = check_and_emit_compile_errors(*source, pool_, messageLog);
  if (QUILL_PRINT_KERNEL_AST())
    for (const auto& k : pool_->kernels()) x_log("Printed AST of kernel %s:\n%s\n", k->function->name, k->printed);
}

std::string KernelPool::quarnSource() const {
  std::vector<const quill::Function*> kernels;
  // Kernels that write their own pixels are left out, yet functionName() counts them in its index,
  // which refers to the pool's list.
  for (const auto& k : pool_->kernels())
    if (!k->function->writes) kernels.push_back(k->function);
  if (kernels.empty()) return "";
  return std::string(quarn_prelude()) + quill::printLibrary(pool_->compiler().program(), kernels);
}

std::string KernelPool::functionName(int index) const {
  return quill::functionName(*pool_->kernels()[static_cast<size_t>(index)]->function, {quill::Target::Library});
}

const Ref<VLKernelLibrary>& KernelPool::library() const {
  // The source is generated on the first call and kept as a library; compiling it waits until a
  // function is wanted.
  if (!library_) library_ = VLKernelLibrary::libraryWithSourceOnDemand(quarnSource());
  return library_;
}

}  // namespace VL
