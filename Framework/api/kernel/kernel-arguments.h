// What clients give for a kernel's parameters, as the core takes it.
#pragma once
#include "Velorin/VLKernel.h"
#include "image/kernel-images.h"
#include "kernel/kernel.h"

// Whether the object can be the argument. `onePixelImages`: an image of one pixel may stand for four numbers.
bool verify_argument_type(const BWObject*, VL::KernelArgumentType, bool onePixelImages);
std::string expected_argument_type(VL::KernelArgumentType);  // for messages
// `referred`: the least length of data.
Ref<VL::Object> object_for_argument(const BWObject*, VL::KernelArgumentType, size_t referred = 0);
// The class of objects for a parameter, and their size, if they have one.
void describe_argument_type(VL::KernelArgumentType, BWDictionary&);

// For a kernel that is applied without a callback: each pixel needs its own place alone.
inline LXRect defaultROI(int, LXRect dest) { return dest; }

// An option for the least alpha that the result has anywhere, as far as the caller knows.
inline constexpr const char* kLeastAlpha = "leastAlpha";

// What the options say of the result.
VL::KnownPixels knownPixels(const VL::Kernel&, const Ref<BWDictionary>& options);

// All arguments, tested first; false, with a message that names the method, when they don't fit.
bool argumentsOf(const VL::Kernel&, const VLKernel::Arguments&, bool onePixelImages, const char* method,
                 VL::ObjectArray& objects);
