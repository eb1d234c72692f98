// Compiled functions of the GPU language from which kernels are made. They come from a library's data or file, or from
// source, which is compiled with the header quarn-runtime.qrn.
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

  // Returns nil, with an error of the domain "VLKernelLibrary", if this isn't a library or doesn't compile.
  static Ref<VLKernelLibrary> libraryWithData(const Ref<BWData>&, Ref<BWError>* = nullptr);
  static Ref<VLKernelLibrary> libraryWithURL(const Ref<BWURL>&, Ref<BWError>* = nullptr);
  static Ref<VLKernelLibrary> libraryWithSource(std::string_view source, Ref<BWError>* = nullptr);
  // Returns the same result for the same URL until clearCache(), also a failure.
  static Ref<VLKernelLibrary> cachedLibraryWithURL(const Ref<BWURL>&, Ref<BWError>* = nullptr);
  static void clearCache();
  // Compiles the source when a function is first asked for. Errors are logged then.
  static Ref<VLKernelLibrary> libraryWithSourceOnDemand(std::string source);

  Ref<QRNFunction> functionWithName(std::string_view name) const;  // nil when there is none
  Ref<QRNFunction> functionWithName(std::string_view name, const Ref<QRNFunctionConstantValues>&) const;
  // The functions with plain linkage if there are any, otherwise all.
  std::vector<std::string> functionNames() const;
  uint64_t digest() const { return digest_; }
  const Ref<BWURL>& url() const { return url_; }
  const std::string& source() const { return source_; }  // as supplied; empty for compiled libraries

 private:
  const Ref<QRNLibrary>& library() const;
  uint64_t digest_ = 0;
  std::string source_;
  Ref<BWURL> url_;
  mutable std::once_flag compiled_;
  mutable Ref<QRNLibrary> library_;
};
