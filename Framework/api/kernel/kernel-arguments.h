// Converts what applications pass as arguments of a kernel into what the core takes.
#pragma once
#include "Velorin/VLKernel.h"
#include "image/kernel-images.h"
#include "kernel/kernel.h"

// Whether the object can be the argument. `onePixelImages`: an image of one pixel may stand for four numbers.
bool verify_argument_type(const BWObject*, VL::KernelArgumentType, bool onePixelImages);
std::string expected_argument_type(VL::KernelArgumentType);  // in words, for messages
// Converts an object to the argument of a kernel. Data shorter than `referred` is padded with zeros.
Ref<VL::Object> object_for_argument(const BWObject*, VL::KernelArgumentType, size_t referred = 0);
// Adds the class of a parameter's values and their size, if they have one, to a description.
void describe_argument_type(VL::KernelArgumentType, BWDictionary&);

// The region of interest if no callback is given: each pixel only needs the pixels at its own position.
inline LXRect defaultROI(int, LXRect dest) { return dest; }

// An option for the least alpha that the result has anywhere, as far as the caller knows.
inline constexpr const char* kLeastAlpha = "leastAlpha";

// Returns what the options tell about the result's pixels.
VL::KnownPixels knownPixels(const VL::Kernel&, const Ref<BWDictionary>& options);

// Checks and converts all arguments. Returns false, with a message that names the method, if they don't fit.
bool argumentsOf(const VL::Kernel&, const VLKernel::Arguments&, bool onePixelImages, const char* method,
                 VL::ObjectArray& objects);
