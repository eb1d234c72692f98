// Tells a host that wants to know how the library is used. Nothing is collected or sent otherwise.
#pragma once
#include <functional>

#include "Basework/Dictionary.h"

namespace VL {

// The hook gets each event's name, such as "org.velorin.CreateVLContext", and its details, one at a time on a queue of
// the library's own. An empty one ends that.
void setUsageEventHook(std::function<void(const std::string& name, const Ref<BWDictionary>& details)>);
// The details are made only when somebody listens; who the host is, is added to them.
void reportUsage(std::string_view event, std::function<Ref<BWDictionary>()> details);

}  // namespace VL
