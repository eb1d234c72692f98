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
#include "Work/Unbound.h"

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
  if (bytes) bytes += count * kThreadHeap;       // which they would take from the rest
  constexpr int kData = PROT_READ | PROT_WRITE;  // which has a limit of its own
  void* const memory =
      bytes ? mmap(nullptr, bytes, kData, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0) : nullptr;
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

namespace {

// What callers under way may take. What they have of it by now is counted twice, which errs on the safe side.
class Loans {
 public:
  // Whoever came first is served first.
  bool take(size_t threads, uint64_t bytes, bool mayWait) {
    const std::lock_guard guard(line_);
    if (process_ != getpid()) {  // a child of fork() has none of its parent's callers
      process_ = getpid();
      threads_ = callers_ = 0;
      bytes_ = 0;
    }
    constexpr int kMostAttempts = 50;
    for (int attempts = 0;;) {
      const size_t callers = callers_;
      if (areEnough(threads, bytes)) break;
      if (!mayWait) return false;
      if (callers == 0) {  // a trial would take threads away from them
        if (wouldStart(threads, bytes)) break;
        if (threads || attempts++ == kMostAttempts) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));  // until others have let go of their pictures
        continue;
      }
      callers_.wait(callers);
    }
    threads_ += threads;
    bytes_ += bytes;
    callers_++;
    return true;
  }
  void giveBack(size_t threads, uint64_t bytes) {
    threads_ -= threads;
    bytes_ -= bytes;
    callers_--;
    callers_.notify_all();
  }

 private:
  // Also for those who don't ask: the pool and the host.
  bool areEnough(size_t threads, uint64_t bytes) const {
    constexpr uint64_t kBytesForOthers = 256 << 20;
    if (threads_ + threads == 0) return addressesLeft() >= bytes_ + bytes + kBytesForOthers;
    const size_t forOthers = std::thread::hardware_concurrency() + 32;
    return threadsLeft(bytes_ + bytes) >= threads_ + threads + forOthers;
  }

  LastingMutex line_;
  pid_t process_ = getpid();
  std::atomic<size_t> threads_ = 0, callers_ = 0;
  std::atomic<uint64_t> bytes_ = 0;
};

bool lend(size_t count, const std::function<void()>& call, uint64_t bytes, bool mayWait) {
  static auto& loans = *new Loans;
  if (!loans.take(count, bytes, mayWait)) return false;
  struct Return {
    size_t count;
    uint64_t bytes;
    ~Return() { loans.giveBack(count, bytes); }
  } const atEnd{count, bytes};
  const ForkDelay delay;  // what libraries hold locks for, a child would wait for in vain
  const Unbound unbound;
  call();
  return true;
}

}  // namespace

bool lendThreads(size_t count, const std::function<void()>& call, uint64_t bytes) {
  return lend(count, call, bytes, true);
}

bool giveThreads(size_t count, const std::function<void()>& call, uint64_t bytes) {
  return lend(count, call, bytes, false);
}

}  // namespace work
