/*
 * Implements a list that may hold nil and compares its items by value. Methods that can be called
 * on a nil array check isNil() before they touch the items.
 */
#include "Basework/Array.h"

#include <algorithm>

#include "Basework/Log.h"

BW_CLASS_IMPLEMENT(BWArray, BWObject)

void BWArray::push_back(Any v) {
  if (!isNil()) return items_.push_back(std::move(v));
  BWLog("org.velorin", "general")
      .log(BWLog::Error, "An item is lost, as there is no array: make<BWArray>() makes one.");
}

void BWArray::set(size_t index, Any v) {
  if (index < items_.size()) items_[index] = std::move(v);
}

bool BWArray::contains(const BWObject* o) const {
  return std::any_of(begin(), end(), [&](auto& item) { return bwEqual(item.get(), o); });
}

bool BWArray::isEqual(const BWObject& other) const {
  auto* a = bwCast<BWArray>(&other);
  // Arrays of different lengths are unequal, as both ends are given.
  return a &&
         std::equal(begin(), end(), a->begin(), a->end(), [](auto& x, auto& y) { return bwEqual(x.get(), y.get()); });
}

std::string BWArray::description() const {
  std::string text = "(";
  // Only the first item finds just the bracket in the text and gets no comma.
  for (auto& item : items_) text += bwFormat("%s%@", text.size() > 1 ? ", " : "", item);
  return text + ")";
}

Ref<BWObject> BWArray::copy() const {
  if (isNil()) return nullptr;
  auto a = make<BWArray>();
  // The new list is independent, but its items are the same objects.
  a->items_ = items_;
  return a;
}
