// Closures as the queues and the pool store them. Only for this layer.
#pragma once
#include <type_traits>
#include <utility>

#include "Work/Group.h"
#include "Work/Priority.h"

namespace work {

class Item {
 public:
  virtual ~Item() = default;
  virtual void run() = 0;
  Item* next = nullptr;
  Priority priority = Priority::None;  // set by the pool

  template <class F>
  static Item* of(F&& f) {
    struct Closure final : Item {
      explicit Closure(F&& f) : f(std::forward<F>(f)) {}
      void run() override { f(); }
      std::decay_t<F> f;
    };
    return new Closure(std::forward<F>(f));
  }
  template <class F>
  static Item* of(const Group& group, F&& f) {
    struct Closure final : Item {
      Closure(const Group& group, F&& f) : member(group), f(std::forward<F>(f)) {}
      void run() override { f(); }
      GroupMember member;  // outlives the closure: when the group ends, all that the closure held is released
      std::decay_t<F> f;
    };
    return new Closure(group, std::forward<F>(f));
  }
  // Runs and deletes a list of items. An exception from an item ends the process, as this thread has no caller for it.
  static void runAll(Item* first) noexcept {
    while (first) {
      Item* next = first->next;
      first->run();
      delete first;
      first = next;
    }
  }
};

// A FIFO list. It isn't thread-safe: the owner must lock it.
class ItemList {
 public:
  bool empty() const { return !head_; }
  void push(Item* i) {
    i->next = nullptr;
    (head_ ? tail_->next : head_) = i;
    tail_ = i;
  }
  Item* pop() {
    Item* i = head_;
    head_ = i->next;
    i->next = nullptr;
    return i;
  }
  Item* takeAll() { return std::exchange(head_, nullptr); }

 private:
  Item* head_ = nullptr;
  Item* tail_ = nullptr;
};

}  // namespace work
