#pragma once
#include <string_view>

#include "Basework/Error.h"

namespace VL {

// The error of everything that creates kernels. Its description includes those of all causes, down to the
// compiler's messages.
inline constexpr const char* kKernelErrorDomain = "VLKernel";
inline constexpr const char* kKernelLibraryErrorDomain = "VLKernelLibrary";
void VLKernelError(Ref<BWError>*, int code, std::string_view message, const Ref<BWError>& cause = nullptr,
                   const char* domain = kKernelErrorDomain);

}  // namespace VL
