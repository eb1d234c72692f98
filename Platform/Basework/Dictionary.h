#pragma once
#include <initializer_list>
#include <memory>
#include <vector>

#include "Basework/Any.h"

// Objects by string key, in the order in which keys were added. Setting nil removes a key.
class BWDictionary : public BWObject {
  BW_CLASS(BWDictionary)
  BWDictionary() = default;
  struct Entry {
    std::string_view key;
    Any value;
  };
  static Ref<BWDictionary> of(std::initializer_list<Entry>);
  Ref<BWObject> operator[](std::string_view key) const;
  Ref<BWObject> valueForKey(std::string_view key) const override { return (*this)[key]; }
  void set(std::string_view key, Any value);
  void setValue(Any value, std::string_view key) override { set(key, std::move(value)); }
  void addEntriesFrom(const BWDictionary& other);
  size_t count() const { return entries_.size(); }
  auto begin() const { return entries_.begin(); }  // pairs of std::string and Ref<BWObject>
  auto end() const { return entries_.end(); }
  bool isEqual(const BWObject& other) const override;  // ignores the order
  uint64_t hash() const override { return entries_.size(); }
  std::string description() const override;
  Ref<BWObject> copy() const override;

 private:
  struct Places;  // an index from keys to entries
  struct Free {
    void operator()(Places*) const;
  };
  size_t placeOf(std::string_view key) const;  // count() if the key doesn't exist
  void listPlaces();

  std::vector<std::pair<std::string, Ref<BWObject>>> entries_;
  std::unique_ptr<Places, Free> places_;  // only for large dictionaries
};
