#include "Work/ForEach.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>
#include <vector>

#include "Work/Limits.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"

void work::forEach(size_t count, size_t mostThreads, void (*call)(const void* f, size_t i), const void* f) {
  if (count <= 1 || mostThreads <= 1) {
    for (size_t i = 0; i < count; i++) giveWay(), call(f, i);
    return;
  }
  const PoolCallScope scope;
  // Each thread begins with the share of its CPU, whose caches may still hold the same rows from the last loop, and
  // then helps with the others. Shares lie apart, since a cache line that several CPUs write is slow.
  struct alignas(128) Share {
    std::atomic<size_t> next = 0;
    size_t end = 0;
  };
  // A thread that the pool starts late finds no number left and no longer touches f, so nobody waits for it.
  struct Numbers {
    std::vector<Share> shares;
    std::atomic<size_t> left;
    std::atomic<bool> failed = false;
    std::exception_ptr thrown;
  };
  const auto numbers = std::make_shared<Numbers>();
  const size_t shares = std::min({count, mostThreads, processorCount()});
  numbers->shares = std::vector<Share>(shares);
  for (size_t s = 0; s < shares; s++)
    numbers->shares[s].next = count * s / shares, numbers->shares[s].end = count * (s + 1) / shares;
  numbers->left = count;
  const auto run = [=] {
    const auto own = static_cast<size_t>(std::max(sched_getcpu(), 0));
    size_t done = 0;
    for (size_t s = 0; s < shares; s++) {
      Share& share = numbers->shares[(own + s) % shares];
      while (share.next.load(std::memory_order_relaxed) < share.end) {
        giveWay();
        const size_t i = share.next.fetch_add(1, std::memory_order_relaxed);
        if (i >= share.end) break;
        try {
          if (!numbers->failed.load(std::memory_order_relaxed)) call(f, i);
        } catch (...) {
          if (!numbers->failed.exchange(true)) numbers->thrown = std::current_exception();
        }
        done++;
      }
    }
    if (done && numbers->left.fetch_sub(done, std::memory_order_acq_rel) == done) numbers->left.notify_one();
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
