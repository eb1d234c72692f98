/*
 * Checks how work::lendThreads divides the address space among callers that come at the same time.
 * Room lowers the limit of the process first, then callAtOnce starts the callers and joins them.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <fstream>
#include <mutex>
#include <thread>
#include <vector>

#include "Work/LentThreads.h"
#include "Work/Limits.h"

namespace {

// While it lives, the process has addresses for so many more threads and bytes.
class Room {
 public:
  // The limit is what the process uses now, in pages from the first field of statm, plus the
  // requested room. Only the soft limit is lowered, so the destructor can raise it again.
  Room(size_t threads, uint64_t bytes) {
    uint64_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &before_);
    constexpr uint64_t kThread = work::kThreadHeap + (8 << 20);
    const rlimit limit{pages * static_cast<uint64_t>(getpagesize()) + threads * kThread + bytes, before_.rlim_max};
    setrlimit(RLIMIT_AS, &limit);
  }
  ~Room() { setrlimit(RLIMIT_AS, &before_); }

 private:
  rlimit before_{};
};

void callAtOnce(size_t callers, const std::function<void()>& call) {
  std::vector<std::thread> threads;
  for (size_t i = 0; i < callers; i++) threads.emplace_back(call);
  for (auto& thread : threads) thread.join();
}

}  // namespace

TEST(LentThreads, AreNoMoreThanThereAreForAllCallersTogether) {
  constexpr size_t kCallers = 24, kEach = 20;
  // With 8 processors this is 136, enough for 6 callers with 20 threads each but not for 24.
  const size_t room = 2 * std::thread::hardware_concurrency() + 120;
  const Room limit(room, 0);
  std::atomic<size_t> lent = 0, most = 0, done = 0;
  callAtOnce(kCallers, [&] {
    done += work::lendThreads(kEach, [&] {
      const size_t now = lent += kEach;
      // Raises most to now unless it is already higher. A failed exchange loads the current value
      // into before, and the loop checks again.
      for (size_t before = most; before < now && !most.compare_exchange_weak(before, now);) {
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      lent -= kEach;
    });
  });
  EXPECT_EQ(done, kCallers);
  EXPECT_LE(most, room);
}

// Of large pictures, there is no room for one on each processor. Who starts no threads needs no addresses for any.
TEST(LentThreads, CallersWaitOnlyWhereThereIsNoRoomForThoseWhoCame) {
  constexpr uint64_t kLarge = uint64_t{1} << 30;
  const Room limit(2, 3 * kLarge);
  std::mutex lock;
  std::condition_variable met;
  size_t callers = 0;
  callAtOnce(2, [&] {
    EXPECT_TRUE(work::lendThreads(
        0,
        [&] {
          // Each caller stays inside until the other has come too. If they were let in one after
          // the other, the first would wait in vain for a minute and fail.
          std::unique_lock guard(lock);
          callers++;
          met.notify_all();
          EXPECT_TRUE(met.wait_for(guard, std::chrono::minutes(1), [&] { return callers == 2; }));
        },
        kLarge));
  });
}
