/*
 * Keeps the entries in a vector in the order of insertion and, once there are more than 64, an
 * index from key to position beside it. Reads and changes find their entry through placeOf(),
 * which asks the index if there is one and otherwise searches linearly. Code that changes entries_
 * must keep the index in step; once built, it stays even if the dictionary shrinks again.
 */
#include "Basework/Dictionary.h"

#include <algorithm>
#include <map>

#include "Basework/Log.h"

BW_CLASS_IMPLEMENT(BWDictionary, BWObject)

namespace {

constexpr size_t kMany = 64;  // below this, a linear search is as fast

}  // namespace

// A tree, not a hash table, since attackers could choose thousands of keys with the same hash.
struct BWDictionary::Places : std::map<std::string, size_t, std::less<>> {};
// Defined here because deleting needs the complete type, which the header only declares.
void BWDictionary::Free::operator()(Places* places) const { delete places; }

size_t BWDictionary::placeOf(std::string_view key) const {
  if (places_) {
    const auto found = places_->find(key);
    return found == places_->end() ? entries_.size() : found->second;
  }
  // If no key matches, the distance is entries_.size(), the same answer as from the index.
  return static_cast<size_t>(std::ranges::find(entries_, key, [](auto& e) -> std::string_view { return e.first; }) -
                             entries_.begin());
}

void BWDictionary::listPlaces() {
  if (entries_.size() <= kMany) return;
  places_.reset(new Places);
  for (size_t i = 0; i < entries_.size(); i++) places_->emplace(entries_[i].first, i);
}

Ref<BWDictionary> BWDictionary::of(std::initializer_list<Entry> entries) {
  auto d = make<BWDictionary>();
  for (auto& e : entries) d->set(e.key, e.value);
  return d;
}

Ref<BWObject> BWDictionary::operator[](std::string_view key) const {
  const size_t place = placeOf(key);
  return place < entries_.size() ? entries_[place].second : nullptr;
}

void BWDictionary::set(std::string_view key, Any value) {
  if (isNil()) {
    if (value)
      BWLog("org.velorin", "general")
          .log(BWLog::Error, "'%s' is lost, as there is no dictionary: make<BWDictionary>() makes one.", key);
    return;
  }
  const size_t place = placeOf(key);
  if (place < entries_.size()) {
    if (value) {
      entries_[place].second = std::move(value);
      return;
    }
    entries_.erase(entries_.begin() + static_cast<ptrdiff_t>(place));
    if (!places_) return;
    places_->erase(places_->find(key));
    // The entries behind the removed one have moved down by one. After removing place 3, an index
    // value of 5 becomes 4, and 2 stays.
    for (auto& [other, at] : *places_) at -= at > place;
  } else if (value) {
    // A missing key gave the old count as its place, which is just where the new entry lands.
    entries_.emplace_back(key, std::move(value));
    if (places_)
      places_->emplace(key, place);
    else
      listPlaces();
  }
}

void BWDictionary::addEntriesFrom(const BWDictionary& other) {
  for (auto& [key, value] : other) set(key, value);
}

bool BWDictionary::isEqual(const BWObject& other) const {
  auto* d = bwCast<BWDictionary>(&other);
  // Keys are unique, so with equal counts it is enough to look up this side's keys in the other.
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
  // The values are shared with the original, but the copy needs an index of its own.
  d->listPlaces();
  return d;
}
