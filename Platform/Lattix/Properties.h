/*
 * Keeps a dictionary behind a mutex and creates it with the first value set.
 */
#pragma once
#include <mutex>

#include "Basework/Dictionary.h"

// Objects by name. Thread-safe.
class LXProperties {
 public:
  LXProperties() = default;
  LXProperties& operator=(const LXProperties& other) {
    // The other object's lock is released before this one's is taken. Holding both could deadlock
    // two crosswise assignments, or one to itself.
    const Ref<BWDictionary> copied = as<BWDictionary>(other.copy());
    std::lock_guard guard(lock_);
    values_ = copied;
    return *this;
  }
  Ref<BWObject> get(std::string_view key) const {
    std::lock_guard guard(lock_);
    return (*values_)[key];
  }
  void set(std::string_view key, Any value) {
    std::lock_guard guard(lock_);
    if (!values_) values_ = make<BWDictionary>();
    values_->set(key, std::move(value));
  }

 private:
  Ref<BWObject> copy() const {
    std::lock_guard guard(lock_);
    return values_->copy();
  }
  mutable std::mutex lock_;
  Ref<BWDictionary> values_;
};
