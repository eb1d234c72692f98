/*
 * Waiters form a linked list of objects on their own stacks; only the head contends for the mutex,
 * and it wakes its successor once it holds it.
 */
#include "Work/FairMutex.h"

#include <chrono>
#include <condition_variable>
#include <thread>

namespace work {

using Clock = std::chrono::steady_clock;
constexpr auto kMoment = std::chrono::milliseconds(2);
// Polling costs working threads less than waking a waiter at each unlock.
constexpr auto kLook = std::chrono::microseconds(50);

struct FairMutex::Waiter {
  std::condition_variable isFirst;
  Waiter* next = nullptr;
};

void FairMutex::lock() {
  if (try_lock()) return;
  Waiter self;
  std::unique_lock queue(queueLock_);
  (first_ ? last_->next : first_) = &self;
  last_ = &self;
  self.isFirst.wait(queue, [&] { return first_ == &self; });
  queue.unlock();
  lockAsFirst();
  queue.lock();
  // self dies with this call, so it is unlinked first; last_ may go stale, but is read only while
  // first_ is set.
  first_ = self.next;
  if (first_) first_->isFirst.notify_one();
}

void FairMutex::lockAsFirst() {
  for (const auto end = Clock::now() + kMoment; Clock::now() < end; std::this_thread::sleep_for(kLook))
    if (mutex_.try_lock()) return;
  // From here try_lock() fails for newcomers, so they queue and can't overtake this blocking call.
  isReserved_ = true;
  mutex_.lock();
  isReserved_ = false;
}

}  // namespace work
