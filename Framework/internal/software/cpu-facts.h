// What the contexts that compute on the processor answer alike.
#pragma once
#include <string>

#include "Basework/Dictionary.h"

namespace VL {

class Context;

const std::string& processor_name();
Ref<BWDictionary> cpu_switch_dictionary(const Context&);

}  // namespace VL
