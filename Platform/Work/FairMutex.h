#pragma once
#include <atomic>
#include <mutex>

namespace work {

// A mutex that goes to waiting threads in the order in which they came, for work that takes long. std::mutex may go to
// the thread that has just released it, again and again. For the first 2 ms of a thread's wait others may still be
// quicker, since short work takes less time than waking a thread.
class FairMutex {
 public:
  void lock();
  bool try_lock() { return !isReserved_ && mutex_.try_lock(); }
  void unlock() { mutex_.unlock(); }

 private:
  struct Waiter;
  void lockAsFirst();

  std::mutex mutex_;
  std::atomic<bool> isReserved_{false};  // only the first waiter may take the mutex; all other threads queue
  std::mutex queueLock_;                 // guards what follows
  Waiter *first_ = nullptr, *last_ = nullptr;
};

}  // namespace work
