/*
 * Hands the caller's hook for usage events over to the core.
 */
#include "Velorin/VLUsageEvents.h"

#include "core/usage-event.h"

void VLSetUsageEventHook(std::function<void(const std::string&, const Ref<BWDictionary>&)> hook) {
  VL::setUsageEventHook(std::move(hook));
}
