#pragma once
#include <array>
#include <atomic>

#include "Basework/Format.h"
#include "Work/Queue.h"

namespace VL {

// A serial queue.
using Queue = std::shared_ptr<work::Queue>;

// Creates serial queues of which at most N run at the same time: each uses one of N target queues.
template <uint32_t N>
class QueuePool {
  static_assert(N > 0 && (N & (N - 1)) == 0, "the turn must survive the counter's overflow");

 public:
  explicit QueuePool(std::string name) : name_(std::move(name)) {
    for (uint32_t i = 0; i < N; i++) targets_[i] = work::Queue::create(bwFormat("%s-Pool-%u", name_, i));
  }
  Queue get() {
    const uint32_t i = next_.fetch_add(1, std::memory_order_relaxed) % N;
    return work::Queue::create(bwFormat("%s-%u", name_, i), targets_[i]);
  }

 private:
  const std::string name_;
  std::array<Queue, N> targets_;
  std::atomic<uint32_t> next_ = 0;
};

}  // namespace VL
