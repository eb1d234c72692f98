#pragma once
#include <cstdint>

#include "Basework/Dictionary.h"

// The same for the same arguments in this process, whatever the order of their keys; 0 when an object in them can't be
// told from others. No arguments have a digest too.
uint64_t digestOfArguments(const Ref<BWDictionary>&);
