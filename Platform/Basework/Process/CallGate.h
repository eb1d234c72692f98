// For callbacks that an application can remove: counts the calls in progress, and waits for them.
#pragma once
#include <atomic>
#include <cstdint>

class BWCallGate {
 public:
  // Construct one around each call of the callback. If it is false, the gate is closed: then don't call it.
  class Call {
   public:
    explicit Call(BWCallGate& g) : gate_(g.begin() ? &g : nullptr) { depth_ += gate_ != nullptr; }
    ~Call() {
      if (gate_) depth_--, gate_->finish();
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;
    explicit operator bool() const { return gate_; }

   private:
    BWCallGate* const gate_;
  };

  // Waits until no other thread is inside a call, and prevents new ones. If this thread is inside a callback, of this
  // gate or another, it doesn't wait, because that could deadlock.
  void close() {
    uint32_t state = state_.fetch_or(kClosed, std::memory_order_acquire) | kClosed;
    if (depth_) return;
    for (; state != kClosed; state = state_.load(std::memory_order_acquire)) state_.wait(state);
  }

 private:
  static constexpr uint32_t kClosed = 1, kOne = 2;

  bool begin() {
    const bool isOpen = !(state_.fetch_add(kOne, std::memory_order_relaxed) & kClosed);
    if (!isOpen) finish();
    return isOpen;
  }
  void finish() {
    if (state_.fetch_sub(kOne, std::memory_order_release) == (kOne | kClosed)) state_.notify_all();
  }

  static inline constinit thread_local uint32_t depth_ = 0;  // number of calls that this thread is inside, of all gates
  std::atomic<uint32_t> state_{0};                           // kClosed, plus kOne for each call in progress
};
