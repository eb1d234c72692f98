/*
 * Keeps payloads in a map by identifier, each a ready object, a function that makes bytes, or
 * both; setting one replaces both halves of the earlier one.
 */
#include "Basework/UserActivity.h"

BW_CLASS_IMPLEMENT(BWUserActivity, BWObject)

void BWUserActivity::setPayload(std::string_view identifier, Ref<BWObject> object, Bytes bytes) {
  if (isNil()) return;
  if (object || bytes)
    payloads_.insert_or_assign(std::string(identifier), Payload{std::move(object), std::move(bytes)});
  else if (auto old = payloads_.find(identifier); old != payloads_.end())
    payloads_.erase(old);
}

Ref<BWObject> BWUserActivity::payloadObject(std::string_view identifier) const {
  const auto found = payloads_.find(identifier);
  return found == payloads_.end() ? nullptr : found->second.object;
}

Ref<BWData> BWUserActivity::payloadData(std::string_view identifier) const {
  const auto found = payloads_.find(identifier);
  // The function runs at each call, and its result isn't kept. Calling an empty std::function
  // would throw, hence the check.
  return found == payloads_.end() || !found->second.bytes ? nullptr : found->second.bytes();
}
