#pragma once
#include <cstdint>

#include "Basework/Dictionary.h"

class VLImageProcessorKernel;

// The same for the same arguments in this process, whatever the order of their keys; 0 when an object in them can't be
// told from others. No arguments have a digest too.
uint64_t digestOfArguments(const Ref<BWDictionary>&);

// The same for the processor's class too, which its name in logs doesn't tell from others.
uint64_t digestOfCall(const VLImageProcessorKernel&, const Ref<BWDictionary>& arguments);
