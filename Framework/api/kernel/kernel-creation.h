// What the ways to make kernel objects share.
#pragma once
#include <functional>
#include <string>

#include "Basework/Error.h"
#include "Velorin/VLKernel.h"

Ref<VLKernel> kernelOfKind(VL::KernelKind, Ref<const VL::Kernel>);
void reportKernelCreation(const char* kind, const char* method, size_t count);
// Made once for each key, failures included, until VLKernel::clearCache().
Ref<VLKernel> cachedKernel(const std::string& key, const std::function<Ref<VLKernel>(Ref<BWError>*)>& create,
                           Ref<BWError>* error = nullptr);
