// For a host that wants to know how the library is used. Nothing is collected or sent otherwise.
#pragma once
#include <functional>

#include "Basework/Dictionary.h"

// The hook gets each event's name, such as "org.velorin.CreateVLContext", and its details, one at a time on a thread of
// the library. An empty one ends that, once the events so far have arrived.
void VLSetUsageEventHook(std::function<void(const std::string& name, const Ref<BWDictionary>& details)>);
