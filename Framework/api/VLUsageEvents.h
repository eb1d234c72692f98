// Lets a host see how the library is used. Without a hook, nothing is collected or sent.
#pragma once
#include <functional>

#include "Basework/Dictionary.h"

// Calls the hook for each event, one at a time, on a thread of the library, with the event's name, such as
// "org.velorin.CreateVLContext", and its details. An empty hook ends that, after the events so far have arrived.
void VLSetUsageEventHook(std::function<void(const std::string& name, const Ref<BWDictionary>& details)>);
