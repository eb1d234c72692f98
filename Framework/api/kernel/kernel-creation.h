// Shared by all functions that make kernels.
#pragma once
#include <functional>
#include <string>

#include "Basework/Error.h"
#include "Velorin/VLKernel.h"

Ref<VLKernel> kernelOfKind(VL::KernelKind, Ref<const VL::Kernel>);
void reportKernelCreation(const char* kind, const char* method, size_t count);
// Calls `create` once for each key until VLKernel::clearCache(), even if it fails.
Ref<VLKernel> cachedKernel(const std::string& key, const std::function<Ref<VLKernel>(Ref<BWError>*)>& create,
                           Ref<BWError>* error = nullptr);
