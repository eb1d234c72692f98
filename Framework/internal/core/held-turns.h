// What is held while somebody waits for what this thread does: the turns of contexts, and images that are being made.
// Providers and processors may ask for more of them, and would then wait for themselves, or for one another.
#pragma once
#include <cstdint>

namespace VL {

class HeldTurn {
 public:
  // A context by its index, anything else by its address.
  explicit HeldTurn(uint64_t id) : id_(id), outer_(innermost_) { innermost_ = this; }
  // For work that is handed to another thread and waited for: there, it stands for the turns of who waits.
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

// Around a wait for a turn that somebody else holds. False when it would never end, since the holder waits, perhaps by
// way of others, for one that is held here.
class TurnWait {
 public:
  explicit TurnWait(uint64_t id);
  ~TurnWait();
  TurnWait(const TurnWait&) = delete;
  TurnWait& operator=(const TurnWait&) = delete;
  explicit operator bool() const { return ends_; }

 private:
  const uint64_t id_;
  const bool holds_;  // who holds nothing is waited for by nobody
  bool ends_ = true;
};

}  // namespace VL
