/*
 * Finds inputs that are nil in a filter though a new one of the given name has a value there, and
 * sets such inputs to nil again.
 */
#include "Velorin/filter/cleared-inputs.h"

#include <algorithm>

Ref<BWArray> clearedInputs(const VLFilter& filter, const std::string& name) {
  const auto made = VLFilter::filterWithName(name);
  auto keys = make<BWArray>();
  for (const auto& key : filter.inputKeys())
    if (!filter.valueForKey(key) && made->valueForKey(key)) keys->push_back(BWString::box(key));
  return keys->count() ? keys : nullptr;
}

void clearInputs(VLFilter& filter, const Ref<BWObject>& keys) {
  const auto cleared = as<BWArray>(keys);
  // Goes through the filter's own keys, so stored keys that it lacks are ignored.
  for (const auto& key : filter.inputKeys())
    if (std::any_of(cleared->begin(), cleared->end(), [&](const auto& c) { return as<BWString>(c)->str() == key; }))
      filter.setValue(nullptr, key);
}
