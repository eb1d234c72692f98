#pragma once
#include <cstdint>

#include "Basework/Dictionary.h"

class VLImageProcessorKernel;

// Returns equal digests for equal arguments, whatever the order of their keys; valid in this process only. 0 if they
// contain an object that can't be compared. Without arguments there is a digest too.
uint64_t digestOfArguments(const Ref<BWDictionary>&);

// Returns a digest of the arguments and the processor's class, since several classes can have the same name in logs.
uint64_t digestOfCall(const VLImageProcessorKernel&, const Ref<BWDictionary>& arguments);
