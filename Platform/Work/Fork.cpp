#include "Work/Fork.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <vector>

#include "Work/Making.h"
#include "Work/ProcessorTime.h"

namespace work {
namespace {

using Clock = std::chrono::steady_clock;

// With what a fork waits for. On a busy machine that takes longer, so it lasts as long as processors work for it. But
// somebody may wait for the thread that forks, and then all stand still before long.
class Patience {
  static constexpr auto kStandstill = std::chrono::seconds(2), kLongest = std::chrono::seconds(60);
  static constexpr uint64_t kNoWork = 1'000'000;  // nanoseconds: who waits may look now and then whether he has to

 public:
  // With the processor time that was spent on it by now.
  bool isOver(uint64_t work) {
    const auto now = Clock::now();
    if (work < work_ || work > work_ + kNoWork) work_ = work, worked_ = now;
    return now >= std::min(worked_ + kStandstill, end_);
  }
  bool isOver() const { return Clock::now() >= end_; }

 private:
  uint64_t work_ = 0;
  Clock::time_point worked_ = Clock::now();
  const Clock::time_point end_ = worked_ + kLongest;
};

// A thread in a ForkPause.
struct Busy {
  clockid_t clock;
  Busy* next;
};
constinit thread_local Busy self{};
constinit thread_local size_t depth = 0;
bool isCounted() { return depth && !isOnPool(); }

struct Forks {
  std::mutex lock;  // guards what follows, and is held over a fork
  std::condition_variable change;
  Busy* busy = nullptr;  // all but the pool's, whose work ends before a fork anyway
  size_t delays = 0;
  bool pending = false;
  std::vector<std::mutex*> lasting;
  size_t taken = 0;  // of those, by the fork

  bool othersAreBusy() const { return busy && (busy != &self || busy->next); }
  uint64_t workOfBusy() const {
    uint64_t sum = poolTime();
    for (const Busy* b = busy; b; b = b->next) sum += b == &self ? 0 : nanosecondsOf(b->clock);
    return sum;
  }
};
Forks& forks() {
  static Forks& all = *new Forks;
  return all;
}

void pauseFor(std::chrono::microseconds time) {
  const timespec t{0, std::chrono::nanoseconds(time).count()};
  nanosleep(&t, nullptr);
}

void awaitRenders() {
  Forks& f = forks();
  std::unique_lock guard(f.lock);
  f.change.wait(guard, [&] { return !f.pending; });  // another fork
  f.pending = true;
  if (isOnPool()) return;  // somebody's render waits for this thread
  Patience patience;
  while (!f.change.wait_for(guard, std::chrono::milliseconds(100), [&] { return !f.othersAreBusy() && !f.delays; }))
    if (f.delays ? patience.isOver() : patience.isOver(f.workOfBusy())) return;
}

void awaitPool() {
  for (Patience patience; !settlePool(patience.isOver(poolTime()));) pauseFor(std::chrono::microseconds(200));
}

void giveLastingBack() {
  Forks& f = forks();
  while (f.taken) f.lasting[--f.taken]->unlock();
}

// All of them or none: their holders may wait for one another, and for what is being made.
void takeLocks() {
  constexpr auto kMostTime = std::chrono::seconds(2);
  constexpr int kLeastTries = 1000;  // the holders may not have been at work in that time, on a busy machine
  std::mutex &events = eventsLock(), &pool = poolLock();
  Forks& f = forks();
  const Patience patience;
  auto begin = Clock::now();
  f.lock.lock();
  for (int tries = 0;; tries++) {
    const bool isOver = patience.isOver(), isMade = stopMaking(isOver);
    const bool areOwn = isMade && std::try_lock(events, pool) < 0;
    while (areOwn && f.taken < f.lasting.size() && f.lasting[f.taken]->try_lock()) f.taken++;
    if (areOwn && f.taken == f.lasting.size()) return;
    giveLastingBack();
    if (areOwn) events.unlock(), pool.unlock();
    if (!isMade)
      begin = Clock::now(), tries = 0;
    else if (isOver || (tries >= kLeastTries && Clock::now() > begin + kMostTime))
      return std::lock(events, pool);
    else
      resumeMaking(false);
    f.lock.unlock();
    pauseFor(std::chrono::microseconds(20));
    f.lock.lock();
  }
}

void release(bool inChild) {
  Forks& f = forks();
  giveLastingBack();
  f.pending = false;
  if (inChild) {
    self = {clockOfThisThread(), nullptr};
    f.busy = isCounted() ? &self : nullptr;
    f.delays = 0;
    std::construct_at(&f.change);  // it may count waiters that are gone
  }
  f.lock.unlock();
  f.change.notify_all();
}

void prepare() { awaitRenders(), awaitMaking(), awaitPool(), takeLocks(); }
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
  self = {clockOfThisThread(), f.busy};
  f.busy = &self;
}

ForkPause::~ForkPause() {
  if (--depth || isOnPool()) return;
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  Busy** at = &f.busy;
  while (*at != &self) at = &(*at)->next;
  *at = self.next;
  if (f.pending) f.change.notify_all();
}

void delayForks() {
  const ForkPause pause;  // not while one is under way
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  f.delays++;
}

void allowForks() {
  Forks& f = forks();
  const std::lock_guard guard(f.lock);
  if (!--f.delays && f.pending) f.change.notify_all();
}

}  // namespace work
