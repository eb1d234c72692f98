#include "Work/Fork.h"

#include <pthread.h>

#include <ctime>

namespace work {

// A lock that background work holds during fork(), such as loading the compiler, would stay locked in the child for
// ever. So fork() waits until the pool is idle. That mostly takes milliseconds; after two seconds it no longer waits.
static void prepare() {
  constexpr timespec kInterval{0, 200'000};
  constexpr int kMostWaits = 10'000;
  for (int waits = 0;; waits++) {
    eventsLock().lock(), poolLock().lock();
    if (isPoolIdle() || waits == kMostWaits) return;
    poolLock().unlock(), eventsLock().unlock();
    nanosleep(&kInterval, nullptr);
  }
}

static void unlock() { poolLock().unlock(), eventsLock().unlock(); }
static void resetChild() { resetPool(), resetEvents(), unlock(); }

void installForkHandlers() { [[maybe_unused]] static const int result = pthread_atfork(prepare, unlock, resetChild); }

}  // namespace work
