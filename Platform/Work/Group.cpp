#include "Work/Group.h"

#include "Work/Pool.h"

namespace work {

void Group::leave() const {
  const auto count = count_;  // the waiter may end the group as soon as the count is 0
  if (count->fetch_sub(1, std::memory_order_acq_rel) == 1) count->notify_all();
}

void Group::wait() const {
  uint32_t n = count_->load(std::memory_order_acquire);
  if (!n) return;
  BlockingScope blocking;
  for (; n; n = count_->load(std::memory_order_acquire)) count_->wait(n, std::memory_order_acquire);
}

}  // namespace work
