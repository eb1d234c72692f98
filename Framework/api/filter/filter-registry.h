// What was registered under the names of filters, and the names of those that the library brings.
#pragma once
#include <span>

#include "Basework/Dictionary.h"

Ref<BWDictionary> registeredAttributes(std::string_view name);

// In the order in which filters are listed.
std::span<const char* const> builtinFilterNames();
