#include "Basework/Dictionary.h"

#include <algorithm>

BW_CLASS_IMPLEMENT(BWDictionary, BWObject)

Ref<BWDictionary> BWDictionary::of(std::initializer_list<Entry> entries) {
  auto d = make<BWDictionary>();
  for (auto& e : entries) d->set(e.key, e.value);
  return d;
}

Ref<BWObject> BWDictionary::operator[](std::string_view key) const {
  for (auto& [k, v] : entries_)
    if (k == key) return v;
  return nullptr;
}

void BWDictionary::set(std::string_view key, Any value) {
  if (isNil()) return;
  auto found = std::find_if(entries_.begin(), entries_.end(), [&](auto& e) { return e.first == key; });
  if (found == entries_.end()) {
    if (value) entries_.emplace_back(key, std::move(value));
  } else if (value) {
    found->second = std::move(value);
  } else {
    entries_.erase(found);
  }
}

void BWDictionary::addEntriesFrom(const BWDictionary& other) {
  for (auto& [key, value] : other) set(key, value);
}

bool BWDictionary::isEqual(const BWObject& other) const {
  auto* d = bwCast<BWDictionary>(&other);
  return d && d->count() == count() &&
         std::all_of(begin(), end(), [&](auto& e) { return bwEqual(e.second.get(), (*d)[e.first].get()); });
}

std::string BWDictionary::description() const {
  std::string text = "{";
  for (auto& [key, value] : entries_) text += bwFormat(" %s = %@;", key, value);
  return text + " }";
}

Ref<BWObject> BWDictionary::copy() const {
  if (isNil()) return nullptr;
  auto d = make<BWDictionary>();
  d->entries_ = entries_;
  return d;
}
