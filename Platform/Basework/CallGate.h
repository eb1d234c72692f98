// For callbacks that the application can take back: counts the calls under way, and waits for them.
#pragma once
#include <atomic>
#include <cstdint>

class BWCallGate {
 public:
  // Construct one around each call of the callback. False once the gate is closed: then don't call it.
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

  // Waits until no other thread is inside a call, and lets no other begin. Inside a callback, of this gate or another,
  // it doesn't wait: the other threads may be waiting for this one.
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

  static inline constinit thread_local uint32_t depth_ = 0;  // calls that this thread is inside, of any gate
  std::atomic<uint32_t> state_{0};                           // kClosed, and kOne for each call under way
};
