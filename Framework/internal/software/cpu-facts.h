// Answers that all contexts on the CPU share.
#pragma once
#include <string>

#include "Basework/Dictionary.h"

namespace VL {

class Context;

const std::string& processor_name();
Ref<BWDictionary> cpu_switch_dictionary(const Context&);

}  // namespace VL
