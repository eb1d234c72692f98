// Calls of a function that a client has given away and can take back. What the function uses may be gone from then on.
#pragma once
#include <atomic>
#include <cstdint>

class BWClientCalls {
 public:
  // Around a call. False once the function was taken back.
  class Call {
   public:
    explicit Call(BWClientCalls& c) : calls_(c.begin() ? &c : nullptr) { depth_ += calls_ != nullptr; }
    ~Call() {
      if (calls_) depth_--, calls_->finish();
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;
    explicit operator bool() const { return calls_; }

   private:
    BWClientCalls* const calls_;
  };

  // Waits for the calls on other threads. Not from inside a call, of this function or of another: they may wait for it.
  void end() {
    uint32_t state = state_.fetch_or(kEnded, std::memory_order_acquire) | kEnded;
    if (depth_) return;
    for (; state != kEnded; state = state_.load(std::memory_order_acquire)) state_.wait(state);
  }

 private:
  static constexpr uint32_t kEnded = 1, kOne = 2;

  bool begin() {
    const bool isOpen = !(state_.fetch_add(kOne, std::memory_order_relaxed) & kEnded);
    if (!isOpen) finish();
    return isOpen;
  }
  void finish() {
    if (state_.fetch_sub(kOne, std::memory_order_release) == (kOne | kEnded)) state_.notify_all();
  }

  static inline constinit thread_local uint32_t depth_ = 0;  // of the calls that this thread is inside
  std::atomic<uint32_t> state_{0};  // calls under way, and whether there may be more
};
