#include "Work/LentThreads.h"

#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <memory>
#include <thread>
#include <vector>

#include "Work/Fork.h"
#include "Work/Limits.h"
#include "Work/Thread.h"

namespace work {

// Only the system knows for certain, and only by being asked.
static bool wouldStart(size_t count, uint64_t bytes) {
  struct Trial {
    explicit Trial(size_t count) : threads(count) {}
    std::vector<std::atomic<pid_t>> threads;
    std::atomic<bool> over = false;
  };
  const auto trial = std::make_shared<Trial>(count);
  size_t started = 0;
  const auto wait = [&] {
    return [trial, &id = trial->threads[started]] {
      id = gettid();
      id.notify_one();
      trial->over.wait(false);
    };
  };
  while (started < count && startThread("work-trial", wait())) started++;
  if (bytes) bytes += count * kThreadHeap;  // which they would take from the rest
  void* const memory =
      bytes ? mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0) : nullptr;
  if (bytes && memory != MAP_FAILED) munmap(memory, bytes);
  trial->over = true;
  trial->over.notify_all();
  for (size_t i = 0; i < started; i++) {
    trial->threads[i].wait(0);
    // They count until they are gone.
    while (tgkill(getpid(), trial->threads[i], 0) == 0) std::this_thread::sleep_for(std::chrono::microseconds(20));
  }
  return started == count && memory != MAP_FAILED;
}

bool hasPlentyOfThreads(uint64_t bytes) {
  constexpr size_t kForOthers = 64;
  const size_t callers = 2 * std::thread::hardware_concurrency();
  return threadsLeft() >= callers + kForOthers && addressesLeft() / callers >= bytes;
}

bool lendThreads(size_t count, const std::function<void()>& call, uint64_t bytes) {
  if (hasPlentyOfThreads(bytes)) return call(), true;
  static auto& turn = *new LastingMutex;  // nobody else is lent the same ones
  const std::lock_guard guard(turn);
  if (!wouldStart(count, bytes)) return false;
  return call(), true;
}

}  // namespace work
