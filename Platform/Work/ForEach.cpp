#include "Work/ForEach.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>

#include "Work/OutOfMemory.h"
#include "Work/Pool.h"

void work::forEach(size_t count, size_t mostThreads, void (*call)(const void* f, size_t i), const void* f) {
  if (count <= 1 || mostThreads <= 1) {
    for (size_t i = 0; i < count; i++) giveWay(), call(f, i);
    return;
  }
  const PoolCallScope scope;
  // A thread that the pool starts late finds no number left and no longer touches f, so nobody waits for it.
  struct Numbers {
    std::atomic<size_t> next = 0;
    std::atomic<size_t> left;
    std::atomic<bool> failed = false;
    std::exception_ptr thrown;
  };
  const auto numbers = std::make_shared<Numbers>();
  numbers->left = count;
  const auto run = [=] {
    for (size_t i; giveWay(), (i = numbers->next.fetch_add(1, std::memory_order_relaxed)) < count;) {
      try {
        if (!numbers->failed.load(std::memory_order_relaxed)) call(f, i);
      } catch (...) {
        if (!numbers->failed.exchange(true)) numbers->thrown = std::current_exception();
      }
      if (numbers->left.fetch_sub(1, std::memory_order_acq_rel) == 1) numbers->left.notify_one();
    }
  };
  tryAllocating([&] {  // if there is no memory for that, fewer threads do the work
    for (size_t t = 1; t < std::min(count, mostThreads); t++) async(run);
  });
  run();
  if (size_t left = numbers->left.load(std::memory_order_acquire)) {
    BlockingScope blocking;
    for (; left; left = numbers->left.load(std::memory_order_acquire))
      numbers->left.wait(left, std::memory_order_acquire);
  }
  if (numbers->thrown) std::rethrow_exception(std::exchange(numbers->thrown, nullptr));
}
