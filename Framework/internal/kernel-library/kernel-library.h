// Compiled functions of the GPU language from which kernels are made: from a library's data or file, or from source,
// which finds the kernel vocabulary of quarn-runtime.qrn around it.
#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "Basework/Data.h"
#include "Basework/URL.h"
#include "Quarn/Library.h"

class VLKernelLibrary : public BWObject {
  BW_CLASS(VLKernelLibrary)
  VLKernelLibrary() = default;

  // Nil, with an error of domain "VLKernelLibrary", for anything that is no library or doesn't compile.
  static Ref<VLKernelLibrary> libraryWithData(const Ref<BWData>&, Ref<BWError>* = nullptr);
  static Ref<VLKernelLibrary> libraryWithURL(const Ref<BWURL>&, Ref<BWError>* = nullptr);
  static Ref<VLKernelLibrary> libraryWithSource(std::string_view source, Ref<BWError>* = nullptr);
  // The same for the same URL, failures included, until clearCache().
  static Ref<VLKernelLibrary> cachedLibraryWithURL(const Ref<BWURL>&, Ref<BWError>* = nullptr);
  static void clearCache();
  // Compiles when a function is first asked for. What is wrong with it is logged then.
  static Ref<VLKernelLibrary> libraryWithSourceOnDemand(std::string source);

  Ref<QRNFunction> functionWithName(std::string_view name) const;  // nil when there is none
  Ref<QRNFunction> functionWithName(std::string_view name, const Ref<QRNFunctionConstantValues>&) const;
  // Those of plain linkage, if there are any, else all.
  std::vector<std::string> functionNames() const;
  uint64_t digest() const { return digest_; }
  const Ref<BWURL>& url() const { return url_; }
  const std::string& source() const { return source_; }  // as it was supplied; empty for libraries that were compiled

 private:
  const Ref<QRNLibrary>& library() const;
  uint64_t digest_ = 0;
  std::string source_;
  Ref<BWURL> url_;
  mutable std::once_flag compiled_;
  mutable Ref<QRNLibrary> library_;
};
