// Prevents deadlocks. A thread that renders holds turns, which are locks on contexts and on images that are being made.
// An application's providers and processors may ask for more turns meanwhile, and would then wait for their own thread,
// or for each other.
#pragma once
#include <cstdint>

namespace VL {

class HeldTurn {
 public:
  // `id` is the index of a context, or the address of anything else.
  explicit HeldTurn(uint64_t id) : id_(id), outer_(innermost_) { innermost_ = this; }
  // Create this on a thread for whose work another thread waits. It stands for all turns of the waiting thread, of
  // which `ofWaiter` is the innermost.
  explicit HeldTurn(const HeldTurn* ofWaiter) : waiter_(ofWaiter), outer_(innermost_) { innermost_ = this; }
  ~HeldTurn() { innermost_ = outer_; }
  HeldTurn(const HeldTurn&) = delete;
  HeldTurn& operator=(const HeldTurn&) = delete;

  static const HeldTurn* innermost() { return innermost_; }
  static bool isHeld(uint64_t id) {
    for (const HeldTurn* t = innermost_; t; t = t->next())
      if (t->id_ == id) return true;
    return false;
  }

 private:
  friend class TurnWait;
  const HeldTurn* next() const { return id_ ? outer_ : waiter_; }

  static inline thread_local const HeldTurn* innermost_ = nullptr;
  const uint64_t id_ = 0;
  const HeldTurn* const waiter_ = nullptr;
  const HeldTurn* const outer_;
};

// Create this before you wait for a turn that somebody else holds. It is false if that would deadlock, because the
// holder waits, perhaps through others, for a turn that this thread holds.
class TurnWait {
 public:
  explicit TurnWait(uint64_t id);
  ~TurnWait();
  TurnWait(const TurnWait&) = delete;
  TurnWait& operator=(const TurnWait&) = delete;
  explicit operator bool() const { return ends_; }

 private:
  const uint64_t id_;
  const bool holds_;  // without turns of its own, this thread can't cause a deadlock
  bool ends_ = true;
};

}  // namespace VL
