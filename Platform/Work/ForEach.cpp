#include "Work/ForEach.h"

#include <algorithm>
#include <atomic>
#include <memory>

#include "Work/Pool.h"

void work::forEach(size_t count, size_t mostThreads, void (*call)(const void* f, size_t i), const void* f) {
  if (count <= 1 || mostThreads <= 1) {
    for (size_t i = 0; i < count; i++) call(f, i);
    return;
  }
  // A thread that the pool starts late finds no number left and no longer touches f, so nobody waits for it.
  struct Numbers {
    std::atomic<size_t> next = 0;
    std::atomic<size_t> left;
  };
  const auto numbers = std::make_shared<Numbers>();
  numbers->left = count;
  const auto run = [=] {
    for (size_t i; (i = numbers->next.fetch_add(1, std::memory_order_relaxed)) < count;) {
      call(f, i);
      if (numbers->left.fetch_sub(1, std::memory_order_acq_rel) == 1) numbers->left.notify_one();
    }
  };
  for (size_t t = 1; t < std::min(count, mostThreads); t++) async(run);
  run();
  size_t left = numbers->left.load(std::memory_order_acquire);
  if (!left) return;
  BlockingScope blocking;
  for (; left; left = numbers->left.load(std::memory_order_acquire))
    numbers->left.wait(left, std::memory_order_acquire);
}
