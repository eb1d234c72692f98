// Tells an application how the library is used, if it asks for that. Otherwise nothing is collected, and
// nothing is ever sent.
#pragma once
#include <functional>

#include "Basework/Dictionary.h"

namespace VL {

// The hook gets each event's name, such as "org.velorin.CreateVLContext", and its details. Calls come one at a time, on
// a queue of the library. An empty hook ends this.
void setUsageEventHook(std::function<void(const std::string& name, const Ref<BWDictionary>& details)>);
// `details` is only called if there is a hook. The application's identity is added to the result.
void reportUsage(std::string_view event, std::function<Ref<BWDictionary>()> details);

}  // namespace VL
