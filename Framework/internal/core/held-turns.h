// The contexts whose turn is held while they wait for what this thread does. A provider or processor that asked for one
// of those turns would wait for itself.
#pragma once
#include <cstdint>

namespace VL {

class HeldTurn {
 public:
  explicit HeldTurn(uint32_t contextIndex) : context_(contextIndex), outer_(innermost_) { innermost_ = this; }
  // For work that is handed to another thread and waited for: there, it stands for the turns of who waits.
  explicit HeldTurn(const HeldTurn* ofWaiter) : waiter_(ofWaiter), outer_(innermost_) { innermost_ = this; }
  ~HeldTurn() { innermost_ = outer_; }
  HeldTurn(const HeldTurn&) = delete;
  HeldTurn& operator=(const HeldTurn&) = delete;

  static const HeldTurn* innermost() { return innermost_; }
  static bool isHeld(uint32_t contextIndex) {
    for (const HeldTurn* t = innermost_; t; t = t->context_ ? t->outer_ : t->waiter_)
      if (t->context_ == contextIndex) return true;
    return false;
  }

 private:
  static inline thread_local const HeldTurn* innermost_ = nullptr;
  const uint32_t context_ = 0;
  const HeldTurn* const waiter_ = nullptr;
  const HeldTurn* const outer_;
};

}  // namespace VL
