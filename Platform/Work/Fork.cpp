#include "Work/Fork.h"

#include <pthread.h>

#include <ctime>

namespace work {

// Work in the background, such as loading the compiler, would hold its locks in the child for ever. So fork() waits for
// its end, which takes milliseconds, for two seconds at most.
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
