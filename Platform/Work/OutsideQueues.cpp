/*
 * Runs a callback on the pool if the caller is in a queue, otherwise directly.
 */
#include "Work/OutsideQueues.h"

#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "Work/Queue.h"

void work::callOutsideQueues(std::function<void()> f) {
  Item* call = nullptr;
  // If allocating the item fails, f hasn't been moved from yet and runs on this thread.
  if (Queue::current()) tryAllocating([&] { call = Item::of(std::move(f)); });
  call ? submit(call) : f();
}
