#include "Work/Fork.h"

#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <vector>

#include "Work/Making.h"

namespace work {
namespace {

using Clock = std::chrono::steady_clock;
// Somebody may wait for the thread that forks. Then the pool stands still before long.
constexpr auto kMostPatience = std::chrono::seconds(2), kLongestRender = std::chrono::seconds(60);

struct Forks {
  std::mutex lock;  // guards what follows, and is held over a fork
  std::condition_variable change;
  size_t busy = 0;  // threads in a ForkPause, but for the pool's, whose work ends before a fork anyway
  size_t delays = 0;
  bool pending = false;
  std::vector<std::mutex*> lasting;
  size_t taken = 0;  // of those, by the fork
};
Forks& forks() {
  static Forks& all = *new Forks;
  return all;
}
thread_local size_t depth = 0;
bool isCounted() { return depth && !isOnPool(); }

void awaitRenders() {
  Forks& f = forks();
  std::unique_lock guard(f.lock);
  f.change.wait(guard, [&] { return !f.pending; });  // another fork
  f.pending = true;
  if (isOnPool()) return;  // somebody's render waits for this thread
  const auto end = Clock::now() + kLongestRender;
  uint64_t before;
  do {
    before = poolProgress();
    if (f.change.wait_for(guard, kMostPatience, [&] { return f.busy == (isCounted() ? 1 : 0) && !f.delays; })) return;
  } while ((f.delays || poolProgress() != before) && Clock::now() < end);
}

void giveLastingBack() {
  Forks& f = forks();
  while (f.taken) f.lasting[--f.taken]->unlock();
}

// All of them or none: their holders may wait for one another.
void takeLocks() {
  std::mutex &events = eventsLock(), &pool = poolLock();
  Forks& f = forks();
  f.lock.lock();
  const auto end = Clock::now() + kMostPatience;
  while (true) {
    const bool areOwn = std::try_lock(events, pool) < 0;
    while (areOwn && f.taken < f.lasting.size() && f.lasting[f.taken]->try_lock()) f.taken++;
    if (areOwn && f.taken == f.lasting.size() && stopMaking()) return;
    giveLastingBack();
    if (areOwn) events.unlock(), pool.unlock();
    if (Clock::now() > end) {
      std::lock(events, pool);
      stopMaking(true);
      return;
    }
    f.lock.unlock();
    const timespec moment{0, 20'000};
    nanosleep(&moment, nullptr);
    f.lock.lock();
  }
}

void release(bool inChild) {
  Forks& f = forks();
  giveLastingBack();
  f.pending = false;
  if (inChild) {
    f.busy = isCounted() ? 1 : 0;
    f.delays = 0;
    std::construct_at(&f.change);  // it may count waiters that are gone
  }
  f.lock.unlock();
  f.change.notify_all();
}

void prepare() { awaitRenders(), awaitMaking(), settlePool(), takeLocks(); }
void resume(bool inChild) { resumeMaking(inChild), releasePool(inChild), releaseEvents(inChild), release(inChild); }

}  // namespace

void heedForks() {
  [[maybe_unused]] static const int registered = pthread_atfork(prepare, [] { resume(false); }, [] { resume(true); });
}

// Before there are threads: a fork would wait for none of them while the first one gets here.
[[maybe_unused]] static const bool heedsFirstFork = (heedForks(), true);

void takeAtForks(std::mutex& m) {
  heedForks();
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  f.lasting.push_back(&m);
}

ForkPause::ForkPause() {
  if (depth++ || isOnPool()) return;
  heedForks();
  Forks& f = forks();
  std::unique_lock guard(f.lock);
  f.change.wait(guard, [&] { return !f.pending || isMaking(); });  // which the fork waits for
  f.busy++;
}

ForkPause::~ForkPause() {
  if (--depth || isOnPool()) return;
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  if (--f.busy <= 1 && f.pending) f.change.notify_all();
}

ForkDelay::ForkDelay() {
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  f.delays++;
}

ForkDelay::~ForkDelay() {
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  if (!--f.delays && f.pending) f.change.notify_all();
}

}  // namespace work
