#include "Work/OutsideQueues.h"

#include "Work/Pool.h"
#include "Work/Queue.h"
#include "Work/Shortage.h"

void work::callOutsideQueues(std::function<void()> f) {
  Item* call = nullptr;
  if (Queue::current()) hadMemoryFor([&] { call = Item::of(std::move(f)); });
  call ? submit(call) : f();
}
