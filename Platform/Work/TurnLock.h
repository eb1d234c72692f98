// A lock for work that may take long.
#pragma once
#include <atomic>
#include <mutex>

namespace work {

// It goes to those who wait in the order in which they came, while a mutex may go to whoever has just released it,
// again and again. Only until the first of them has waited for a moment, whoever comes may be quicker: much work takes
// less time than to wake a thread for it.
class TurnLock {
 public:
  void lock();
  bool try_lock() { return !isReserved_ && mutex_.try_lock(); }
  void unlock() { mutex_.unlock(); }

 private:
  struct Waiter;
  void lockAsFirst();

  std::mutex mutex_;
  std::atomic<bool> isReserved_{false};  // for the first of those who wait; whoever comes now queues
  std::mutex queueLock_;                 // guards what follows
  Waiter *first_ = nullptr, *last_ = nullptr;
};

}  // namespace work
