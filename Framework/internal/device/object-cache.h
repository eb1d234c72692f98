// A thread-safe LRU cache of reference-counted objects.
#pragma once
#include <list>
#include <mutex>
#include <unordered_map>

#include "core/object.h"

namespace VL {

template <class T, class Key>
class ObjectCache {
 public:
  explicit ObjectCache(size_t capacity) : capacity_(capacity) {}
  ObjectCache(const ObjectCache&) = delete;
  ~ObjectCache() { clear(); }

  Ref<T> find(const Key& key) {
    std::lock_guard guard(lock_);
    const auto found = index_.find(key);
    if (found == index_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return found->second->object;
  }

  // Keeps the old object if the key exists. `depth` is that of the object's graph: deep graphs are released in a
  // deferral scope, since recursive destructors could overflow the stack.
  void insert(const Key& key, Ref<T> object, uint32_t depth = 1) {
    std::list<Entry> dropped;
    {
      std::lock_guard guard(lock_);
      if (const auto found = index_.find(key); found != index_.end()) {
        entries_.splice(entries_.begin(), entries_, found->second);
        return;
      }
      if (entries_.size() == capacity_) {
        index_.erase(entries_.back().key);
        dropped.splice(dropped.begin(), entries_, std::prev(entries_.end()));
      }
      entries_.push_front({key, std::move(object), depth});
      index_.emplace(key, entries_.begin());
    }
    release(dropped);
  }

  void clear() {
    std::list<Entry> dropped;
    {
      std::lock_guard guard(lock_);
      index_.clear();
      dropped.swap(entries_);
    }
    release(dropped);
  }

 private:
  struct Entry {
    Key key;
    Ref<T> object;
    uint32_t depth;
  };
  static constexpr uint32_t kDeep = 65;

  // Outside the lock, since a release may run any code.
  static void release(std::list<Entry>& dropped) {
    for (Entry& e : dropped) {
      if (e.depth < kDeep) continue;
      Object::performDeferredRoot([&] { e.object = nullptr; });
    }
    dropped.clear();
  }

  const size_t capacity_;
  std::mutex lock_;
  std::list<Entry> entries_;  // most recently used first
  std::unordered_map<Key, typename std::list<Entry>::iterator> index_;
};

}  // namespace VL
