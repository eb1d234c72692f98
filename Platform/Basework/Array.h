/*
 * Declares the object list on top of a vector of references, with Any converting what is added.
 */
#pragma once
#include <vector>

#include "Basework/Any.h"

// A growing list of objects. Indices past the end return nil.
class BWArray : public BWObject {
  BW_CLASS(BWArray)
  BWArray() = default;
  template <class... V>
  static Ref<BWArray> of(V... v) {
    // The items are added from left to right.
    auto a = make<BWArray>();
    (a->push_back(std::move(v)), ...);
    return a;
  }
  void push_back(Any v);
  void set(size_t index, Any v);  // does nothing past the end
  size_t count() const { return items_.size(); }
  // A stored nil looks the same as an index past the end; count() tells them apart.
  Ref<BWObject> operator[](size_t i) const { return i < items_.size() ? items_[i] : nullptr; }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }
  bool contains(const BWObject* o) const;
  bool isEqual(const BWObject& other) const override;
  // Equal arrays have equal lengths, so their hashes match. The hash changes when an item is
  // added.
  uint64_t hash() const override { return items_.size(); }
  std::string description() const override;
  Ref<BWObject> copy() const override;

 private:
  std::vector<Ref<BWObject>> items_;
};
